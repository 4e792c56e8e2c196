// The release notes: drafted by an agent, written by the user, and posted after a release.

export { draftNotes, maybeDraft } from './draft'
export { postReleaseNotes } from './post'
export { saveNotes } from './save'
