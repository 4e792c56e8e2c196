/** Comments on what the stages have produced. */
export { CommentComposer } from './comment-composer'
export { CommentThread } from './comment-thread'
export { CommentThreads } from './comment-threads'
export { type Section, splitSections } from './sections'
export { type Thread, threadsOf } from './threads'
export { type ChangeRequest, type CommentedArtifact, type Comments, useComments } from './use-comments'
