/** The pipeline as a file of the repository: how it stands to the project, and what to do when they differ. */
export { PipelineFileCard } from './file-card'
export { FileLink, FileLinkSkeleton } from './file-link'
export { RepositoryFileProblems, useRepositoryPipelineFile } from './repository-file'
export { type PipelineFile, usePipelineFile } from './state'
export {
  FROM_REPOSITORY_TITLE,
  fallbackNote,
  fromFile,
  isVersioned,
  repositoryFileSummary,
  versionedTitle,
} from './words'
