/* Optional content (ISO 32000-1, 8.11): groups, membership dictionaries, configurations, and the contexts that
 * decide what is visible.
 *
 * Lists of groups and of memberships end with a null entry, and lists of intents with QUAtomNull. The caller frees a
 * returned list with QUfree and destroys a returned text. Groups, memberships and configurations belong to their
 * document. Unless a comment says otherwise, a null handle raises QUErrBadParameter. */
#ifndef NIMBREL_OPTIONAL_CONTENT_H
#define NIMBREL_OPTIONAL_CONTENT_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** A group: what a viewer shows as a layer. */
typedef struct QDOCGRec* QDOCG;
/** A membership: visibility that depends on the states of groups. */
typedef struct QDOCMDRec* QDOCMD;
/** A configuration: the initial states of the groups, and how a viewer lists them. */
typedef struct QDOCConfigRec* QDOCConfig;

/** An error code. */
enum { QUErrGroupsOfTwoDocuments = 0x40030066 };

/** When a membership dictionary is visible. */
enum { QDOCMDAllOn = 0, QDOCMDAnyOn = 1, QDOCMDAnyOff = 2, QDOCMDAllOff = 3 };

/** The state that a configuration gives to the groups that it does not list. */
enum { QDOCBaseStateOff = 0, QDOCBaseStateOn = 1, QDOCBaseStateUnchanged = 2 };

/** Where a context takes its states from. */
enum { QDOCInitOff = 0, QDOCInitOn = 1, QDOCInitFromContext = 2, QDOCInitFromConfig = 3 };

/** Which optional content a context shows. */
enum { QDOCDrawVisible = 0, QDOCDrawAll = 1, QDOCDrawNone = 2 };

/** These return false to stop the enumeration. */
typedef NIMBREL_PROC(QUBool, QDOCGEnumProc, QDOCG group, void* clientData);
typedef NIMBREL_PROC(QUBool, QDOCConfigEnumProc, QDOCConfig config, void* clientData);

/* Documents */

/** Whether the catalog lists any group. Never raises. */
NIMBREL_API QUBool QDDocHasOC(QDDoc doc);

/** Returns the number of groups that QDDocGetOCGs lists. */
NIMBREL_API int32_t QDDocGetNumOCGs(QDDoc doc);

/** Returns a new list of the document's groups, which may be empty. */
NIMBREL_API QDOCG* QDDocGetOCGs(QDDoc doc);

/** Calls `proc`, if there is one, for each group. */
NIMBREL_API void QDDocEnumOCGs(QDDoc doc, QDOCGEnumProc proc, void* clientData);

/** Returns the default configuration. Its dictionary is the null object while the document has none. */
NIMBREL_API QDOCConfig QDDocGetOCConfig(QDDoc doc);

/** Calls `proc`, if there is one, for the default configuration and then for the others. */
NIMBREL_API void QDDocEnumOCConfigs(QDDoc doc, QDOCConfigEnumProc proc, void* clientData);

/** Returns the document's own context, which drawing uses unless it is given another. When the catalog's array of
 *  groups has been edited, the groups that left it are freed and the context starts over from the default
 *  configuration. */
NIMBREL_API QDOCContext QDDocGetOCContext(QDDoc doc);

/* Pages */

/** Returns a new list of the groups that the page's contents, forms and annotations use; null when there are none. */
NIMBREL_API QDOCG* QDPageGetOCGs(QDPage page);

/** Calls `proc`, if there is one, for each of them. Only a null page raises. */
NIMBREL_API void QDPageEnumOCGs(QDPage page, QDOCGEnumProc proc, void* clientData);

/** Puts `newGroup` in the place of `oldGroup` wherever a page uses that, and takes the old one out of the order of the
 *  default configuration. The old one stays a group of the document. Raises QUErrGroupsOfTwoDocuments for groups that
 *  do not belong together. */
NIMBREL_API void QDDocReplaceOCG(QDOCG oldGroup, QDOCG newGroup);

/** Removes the content and the annotations of a page that the context hides, and makes the rest ordinary content. A
 *  null context shows every group. Returns false, and leaves the contents as they were, when the content cannot be
 *  changed; raises what is wrong with content that cannot be read. */
NIMBREL_API QUBool QDPageFlattenOC(QDPage page, QDOCContext context);

/** Flattens every page and then removes the groups from the document. Never raises. Returns false when a page cannot be
 *  flattened: that and the later pages keep their layers, and the document its groups. */
NIMBREL_API QUBool QDDocFlattenOC(QDDoc doc, QDOCContext context);

/* Groups */

/** Makes a group, lists it in the catalog and returns it. It is on in every context. Viewers show it in their lists of
 *  layers once QDOCConfigSetOCGOrder names it. */
NIMBREL_API QDOCG QDOCGCreate(QDDoc doc, QUText name);

/** Returns the group of a group dictionary, adding it to the document if it is new; null for any other object. */
NIMBREL_API QDOCG QDOCGCreateFromQabObj(QabObj dict);

/** Destroys a group and its dictionary. Content that names it becomes visible. Null is ignored. */
NIMBREL_API void QDOCGDestroy(QDOCG group);

/** Returns the group that has this dictionary; null when the document has none. */
NIMBREL_API QDOCG QDOCGGetFromQabObj(QabObj dict);

/** The group's dictionary, and the document that it belongs to. */
NIMBREL_API QabObj QDOCGGetQabObj(QDOCG group);
NIMBREL_API QDDoc QDOCGGetQDDoc(QDOCG group);

/** Raises QUErrInvalidObject for a group without a name. */
NIMBREL_API QUText QDOCGGetName(QDOCG group);
NIMBREL_API void QDOCGSetName(QDOCG group, QUText name);

/** Returns a new list of intents, View if the group names none; null when its dictionary is gone. */
NIMBREL_API QUAtom* QDOCGGetIntent(QDOCG group);

/** A null or empty list removes the entry. */
NIMBREL_API void QDOCGSetIntent(QDOCG group, const QUAtom* intents);

/** Whether the group has a Usage entry. */
NIMBREL_API QUBool QDOCGHasUsageInfo(QDOCG group);

/** Returns an entry of the group's Usage dictionary, or the null object. */
NIMBREL_API QabObj QDOCGGetUsageEntry(QDOCG group, QUAtom key);

/** Sets an entry of the group's Usage dictionary. A value that cannot be stored is dropped without an error. */
NIMBREL_API void QDOCGSetUsageDictEntry(QDOCG group, QUAtom key, QabObj value);

/** These two always return true: intents do not limit where a group applies. */
NIMBREL_API QUBool QDOCGUsedInOCConfig(QDOCG group, QDOCConfig config);
NIMBREL_API QUBool QDOCGUsedInOCContext(QDOCG group, QDOCContext context);

/* Membership dictionaries */

/** Makes a membership dictionary with a QDOCMD... policy. Returns null for a null or empty list. */
NIMBREL_API QDOCMD QDOCMDCreate(QDDoc doc, const QDOCG* groups, uint8_t policy);

/** As QDOCMDCreate, but prefers a membership already met that has this policy and these groups in this order.
 *  Returns null on failure. */
NIMBREL_API QDOCMD QDOCMDFindOrCreate(QDDoc doc, const QDOCG* groups, uint8_t policy);

/** As QDOCMDFindOrCreate, with a visibility expression (an array, or the null object). With one, the list may be
 *  empty. */
NIMBREL_API QDOCMD QDOCMDFindOrCreateEx(QDDoc doc, const QDOCG* groups, uint8_t policy, QabObj expression);

/** Returns the membership of a membership dictionary, or of a group dictionary, which stands for that one group;
 *  null for any other object. */
NIMBREL_API QDOCMD QDOCMDGetFromQabObj(QabObj dict);

/** The membership's dictionary, and the document that it belongs to. */
NIMBREL_API QabObj QDOCMDGetQabObj(QDOCMD membership);
NIMBREL_API QDDoc QDOCMDGetQDDoc(QDOCMD membership);

/** Returns a new list of those of its groups that the document has; null when there are none. */
NIMBREL_API QDOCG* QDOCMDGetOCGs(QDOCMD membership);

/** QDOCMDAnyOn unless the dictionary names another policy. */
NIMBREL_API uint8_t QDOCMDGetVisPolicy(QDOCMD membership);

/** Returns false, and stores nothing, when the membership has no visibility expression. */
NIMBREL_API QUBool QDOCMDGetVisibilityExpression(QDOCMD membership, QabObj* expression);

/** Whether the context shows content that is marked with this membership alone; null stands for unmarked content. */
NIMBREL_API QUBool QDOCMDIsCurrentlyVisible(QDOCMD membership, QDOCContext context);

/** Whether every one is visible; true for a null or empty list. */
NIMBREL_API QUBool QDOCMDsAreCurrentlyVisible(const QDOCMD* memberships, QDOCContext context);

/** Switches groups so that every one is visible. Never raises. Returns false when two need a group in different
 *  states (the states found until then are applied), or when one has a visibility expression (nothing changes). */
NIMBREL_API QUBool QDOCMDsMakeContentVisible(const QDOCMD* memberships, QDOCContext context);

/* Configurations */

/** Adds an empty configuration to the document's alternatives. */
NIMBREL_API QDOCConfig QDOCConfigCreate(QDDoc doc);

/** Takes a configuration out of the alternatives and frees its handle. Null is ignored. Never raises. */
NIMBREL_API void QDOCConfigDestroy(QDOCConfig config);

/** The configuration's dictionary, which is the null object for a default that has none yet, and its document. */
NIMBREL_API QabObj QDOCConfigGetQabObj(QDOCConfig config);
NIMBREL_API QDDoc QDOCConfigGetQDDoc(QDOCConfig config);

/** Returns null when there is no name. */
NIMBREL_API QUText QDOCConfigGetName(QDOCConfig config);
NIMBREL_API void QDOCConfigSetName(QDOCConfig config, QUText name);

/** Returns null when there is no creator, or no configuration. */
NIMBREL_API QUText QDOCConfigGetCreator(QDOCConfig config);
NIMBREL_API void QDOCConfigSetCreator(QDOCConfig config, QUText creator);

/** Returns a new list of intents, View if the configuration names none. */
NIMBREL_API QUAtom* QDOCConfigGetIntent(QDOCConfig config);

/** A null or empty list removes the entry. */
NIMBREL_API void QDOCConfigSetIntent(QDOCConfig config, const QUAtom* intents);

/** Gives the QDOCBaseState... and new lists of the groups that start on and off, null where the configuration has no
 *  such array. Any of the three pointers may be null. */
NIMBREL_API void QDOCConfigGetInitState(QDOCConfig config, uint8_t* baseState, QDOCG** on, QDOCG** off);

/** An unknown base state, and a null or empty list, remove their entries. */
NIMBREL_API void QDOCConfigSetInitState(QDOCConfig config, uint8_t baseState, const QDOCG* on, const QDOCG* off);

/** Gives the Order entry and returns true; without one, gives that of the default configuration and returns false. */
NIMBREL_API QUBool QDOCConfigGetOCGOrder(QDOCConfig config, QabObj* order);

/** The null object removes the entry. */
NIMBREL_API void QDOCConfigSetOCGOrder(QDOCConfig config, QabObj order);

/** Returns a new list of new lists: the sets of groups of which a viewer should show one at a time. Setting states
 *  heeds neither these nor locks. */
NIMBREL_API QDOCG** QDOCConfigGetAllRadioButtonGroups(QDOCConfig config);

/** Returns a new list of the first such set that holds `group`; null when none does. */
NIMBREL_API QDOCG* QDOCConfigGetRadioButtonGroupForOCG(QDOCConfig config, QDOCG group);

/** Does nothing. */
NIMBREL_API void QDOCConfigMakeRadioButtonGroup(QDOCConfig config, const QDOCG* groups);

/** Returns a new list of the groups that a viewer should not let the user switch; null when there are none. */
NIMBREL_API QDOCG* QDOCConfigGetLockedArray(QDOCConfig config);

/** A null list removes the entry. Any failure raises QUErrInvalidObject. */
NIMBREL_API void QDOCConfigSetLockedArray(QDOCConfig config, const QDOCG* groups);

/** Whether the configuration locks the group. That is a mark for viewers: its state can still be set. */
NIMBREL_API QUBool QDOCGGetLocked(QDOCG group, QDOCConfig config);
NIMBREL_API void QDOCGSetLocked(QDOCG group, QDOCConfig config, QUBool locked);

/** Gives the state in which the configuration starts the group, and returns true. Where it leaves the group
 *  unchanged, gives its state in the document's context and returns false. */
NIMBREL_API QUBool QDOCGGetInitialState(QDOCG group, QDOCConfig config, QUBool* state);

/** Lists the group as starting on or off. */
NIMBREL_API void QDOCGSetInitialState(QDOCG group, QDOCConfig config, QUBool state);

/** Leaves the group to the base state. A null group is ignored. */
NIMBREL_API void QDOCGRemoveInitialState(QDOCG group, QDOCConfig config);

/* Contexts: a state for every group of one document */

/** Makes a context by a QDOCInit... rule, which may need `source` or `config`. Free it before the document closes. */
NIMBREL_API QDOCContext QDOCContextNew(uint8_t init, QDOCContext source, QDOCConfig config, QDDoc doc);

/** Makes a context from the default configuration. */
NIMBREL_API QDOCContext QDOCContextNewWithInitialState(QDDoc doc);

/** Makes a context that shows everything. */
NIMBREL_API QDOCContext QDOCContextNewWithOCDisabled(QDDoc doc);

/** Copies the states and settings, but neither the stack nor the user overrides. */
NIMBREL_API QDOCContext QDOCContextMakeCopy(QDOCContext context);

/** Makes a copy and applies QDOCContextApplyAutoStateChanges to it. */
NIMBREL_API QDOCContext QDOCContextMakeCopyWithAutoStateChanges(QDOCContext context, QDOCConfig config, QUAtom event);

/** Sets all states again by a QDOCInit... rule. Only QDOCInitFromContext is announced. */
NIMBREL_API void QDOCContextInit(QDOCContext context, uint8_t init, QDOCContext source, QDOCConfig config);

/** Null, and a document's own context, are ignored. */
NIMBREL_API void QDOCContextFree(QDOCContext context);

/** Returns the document whose groups the context has states for. */
NIMBREL_API QDDoc QDOCContextGetQDDoc(QDOCContext context);

/** Stores one state for each group of the list. A group of another document is on. */
NIMBREL_API void QDOCContextGetOCGStates(QDOCContext context, const QDOCG* groups, QUBool* states);

/** Takes one state for each group of the list, and announces the change if any of them is the document's. */
NIMBREL_API void QDOCContextSetOCGStates(QDOCContext context, const QDOCG* groups, const QUBool* states);

/** As QDOCContextGetOCGStates and QDOCContextSetOCGStates, for one group. */
NIMBREL_API QUBool QDOCGGetCurrentState(QDOCG group, QDOCContext context);
NIMBREL_API void QDOCGSetCurrentState(QDOCG group, QDOCContext context, QUBool state);

/** A mark for viewers, which has no effect on visibility. Group and context must be of one document. */
NIMBREL_API QUBool QDOCGGetUserOverride(QDOCG group, QDOCContext context);
NIMBREL_API void QDOCGSetUserOverride(QDOCG group, QDOCContext context, QUBool overridden);

/** Does nothing. */
NIMBREL_API void QDOCContextClearAllUserOverrides(QDOCContext context);

/** Whether content that is not optional is shown; true at first. */
NIMBREL_API QUBool QDOCContextGetNonOCDrawing(QDOCContext context);
NIMBREL_API void QDOCContextSetNonOCDrawing(QDOCContext context, QUBool shown);

/** A QDOCDraw... value; QDOCDrawVisible at first. */
NIMBREL_API uint8_t QDOCContextGetOCDrawEnumType(QDOCContext context);
NIMBREL_API void QDOCContextSetOCDrawEnumType(QDOCContext context, uint8_t type);

/** Returns a new list that, unlike the other lists of intents, ends with 0; null when the context has no intent. */
NIMBREL_API QUAtom* QDOCContextGetIntent(QDOCContext context);

/** A null list is ignored. The intent has no effect on visibility. */
NIMBREL_API void QDOCContextSetIntent(QDOCContext context, const QUAtom* intents);

/** Returns a new list of the groups that the configuration's usage applications would switch for an event (View,
 *  Print or Export); null when there are none. Never raises. */
NIMBREL_API QDOCG* QDOCContextFindAutoStateChanges(QDOCContext context, QDOCConfig config, QUAtom event);

/** Switches those groups, and returns whether there were any. Never raises. */
NIMBREL_API QUBool QDOCContextApplyAutoStateChanges(QDOCContext context, QDOCConfig config, QUAtom event);

/* The stack of marked content that a walk is inside. A null context ignores these calls and shows everything.
 * A document's own context refuses pushes and pops: walk with a copy. */

/** Enters content marked with a membership, with a QDOCG cast to that type, or with null if it is not optional. */
NIMBREL_API void QDOCContextPushOCMD(QDOCContext context, QDOCMD membership);

/** Leaves the innermost marked content, if there is any. */
NIMBREL_API void QDOCContextPopOCMD(QDOCContext context);

/** Leaves all the marked content that was entered. A null context is ignored. */
NIMBREL_API void QDOCContextResetOCMDStack(QDOCContext context);

/** Whether content at this point of the walk is shown. Never raises. */
NIMBREL_API QUBool QDOCContextContentIsVisible(QDOCContext context);

/** Whether an image or form is shown at this point of the walk, given its own OC entry. */
NIMBREL_API QUBool QDOCContextXObjectIsVisible(QDOCContext context, QabObj xobject);

NIMBREL_END_C

#endif
