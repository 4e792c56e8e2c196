/** Templates of pipelines: what stages can be, how loops work, how drafts are edited and files read. */
export {
  draftOf,
  isDirty,
  type TemplateDraft,
  templateInputOf,
  toLinearDraft,
  toLoopDraft,
  withStages,
} from './draft'
export * from './draft-edits'
export { draftProblem, returnCandidates } from './draft-problem'
export * from './file-import'
export * from './first-iteration'
export * from './loop'
export * from './loop-words'
export * from './stage-catalog'
export * from './stage-edits'
export * from './template-words'
