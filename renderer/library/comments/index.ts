/** Comments on what the stages have produced. */
export {
  ArtifactComments,
  type ArtifactCommentsProps,
  ArtifactCommentsSection,
  type ArtifactCommentsSectionProps,
} from './artifact-comments'
export { sendTo, useArtifactChangeRequest } from './change-requests'
export { CommentComposer } from './comment-composer'
export { CommentThread } from './comment-thread'
export { CommentThreads } from './comment-threads'
export { type Section, splitSections } from './sections'
export { type Thread, threadsOf } from './threads'
export { type ChangeRequest, type CommentedArtifact, type Comments, useComments } from './use-comments'
export { useThreads } from './use-threads'
