/** Comments on what the stages have produced. */
export { ArtifactCommentsSection } from './artifact-comments'
export { CommentComposer } from './comment-composer'
export { CommentThreads } from './comment-threads'
export { type Section, splitSections } from './sections'
export type { Thread } from './threads'
export { type ChangeRequest, type CommentedArtifact, type Comments, useComments } from './use-comments'
export { useThreads } from './use-threads'
