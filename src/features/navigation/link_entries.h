// The entries that links and bookmarks have in common: where they lead, and their colour.
#pragma once

#include <nimbrel/annotations.h>

namespace nimbrel {

/// The action, or else the destination, or else the null object.
QDAction targetOf(QabObj owner);
/// Whether it is a place to go to, and not a dictionary that says what to do.
bool isDestination(QabObj object);
/// Sets the action or destination, which takes the place of either.
void setTarget(QabObj owner, QDAction action);
/// Removes what targetOf answers.
void removeTarget(QabObj owner);

/// Fills red, green and blue from the start of an array; fails when it has fewer numbers.
void readRgb(QabObj array, QDColorRec& color);
void putRgb(QabObj owner, const QDColorRec& color);

}  // namespace nimbrel
