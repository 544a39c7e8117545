// The records behind the handles of optional content, and the document's store of them.
#pragma once

#include <nimbrel/optional_content.h>

#include <memory>
#include <unordered_map>
#include <vector>

#include "document/attachments.h"
#include "features/layers/context.h"
#include "objects/access.h"
#include "objects/sources.h"

struct QDOCMDRec {
    QabObj dict;
    QDDoc doc;
};

/// A group can stand wherever a membership does, as the membership of itself alone.
struct QDOCGRec : QDOCMDRec {
    /// Where contexts keep its state. No other group ever gets the same, so states outlast any change of the table.
    size_t stateIndex;
};

struct QDOCConfigRec {
    QDDoc doc;
    /// Empty for the default configuration, which is whatever the catalog names at the time.
    std::optional<QabObj> ownDict;

    QabObj dict() const;
};

namespace nimbrel {

class OptionalContent {
public:
    /// Reads the catalog's groups and starts the document's context from the default configuration.
    explicit OptionalContent(QDDoc doc);

    QDOCContext context() { return context_.get(); }

    /// In the order of the catalog's array. A dictionary listed twice has two records, which share one state.
    std::vector<QDOCG> groups() const;
    size_t groupCount() const { return groups_.size(); }
    bool holds(QDOCG group) const { return liveGroups_.contains(group); }
    QDOCG findGroup(QabObj dict) const;
    QDOCG addGroup(QabObj dict);
    void removeGroup(QDOCG group);
    /// Follows edits of the catalog's array of groups.
    void syncGroups();
    /// Takes the array as it is for what the records say.
    void acceptGroupArray() { readGroupArray(); }

    /// Oldest first.
    const std::vector<std::unique_ptr<QDOCMDRec>>& memberships() const { return memberships_; }
    QDOCMD obtainMembership(QabObj dict);

    QDOCConfig defaultConfig() { return &defaultConfig_; }
    QDOCConfig obtainConfig(QabObj dict);
    /// A record that obtainConfig does not know of, so that its holder alone decides when it goes.
    QDOCConfig addConfig(QabObj dict);
    void removeConfig(QDOCConfig config);

    /// Starts over for a document that has no optional content any more. The handles that hosts hold stay valid.
    void forgetAll();

    void objectsRenumbered(const ObjectRenumbering& newHandle);

private:
    std::vector<QabObj> readGroupArray();
    /// Makes the records those of the listed groups, and has the context start anew if that changes any.
    void followGroups(const std::vector<QabObj>& listed);
    void indexGroups();

    QDDoc doc_;
    /// Of the catalog's array of groups.
    Sources groupSources_;
    /// Whether the context has yet to start anew for the groups that there are now.
    bool statesAreStale_ = false;
    size_t nextStateIndex_ = 0;
    std::vector<std::unique_ptr<QDOCGRec>> groups_;
    std::vector<std::unique_ptr<QDOCMDRec>> memberships_;
    std::vector<std::unique_ptr<QDOCConfigRec>> configs_;
    std::unordered_set<QDOCG> liveGroups_;
    std::unordered_map<ObjKey, QDOCG> groupByDict_;
    std::unordered_map<ObjKey, QDOCMD> membershipByDict_;
    std::unordered_map<ObjKey, QDOCConfig> configByDict_;
    QDOCConfigRec defaultConfig_;
    std::unique_ptr<QDOCContextRec> context_;
    /// What forgetAll has replaced.
    std::vector<std::shared_ptr<void>> retired_;
};

/// Throws for a null document.
OptionalContent& optionalContentOf(QDDoc doc);

/// Null for an object that belongs to no QDDoc.
QDDoc owningDocument(QabObj object);

bool isGroupDict(QabObj object);
bool isMembershipDict(QabObj object);

/// The catalog's OCProperties, which may be any object.
QabObj QDDocGetOCProperties(QDDoc doc);

/// Makes the entry if it is missing, which alone does not count as a change of the document.
QabObj obtainOCProperties(QDDoc doc);

/// The last step of opening a document: reads its groups and applies the automatic states for viewing.
void QDDocCreateOCContext(QDDoc doc);

/// Throws for a null handle.
template <class Record>
Record& recordOf(Record* handle) {
    require(handle != nullptr);
    return *handle;
}

}  // namespace nimbrel
