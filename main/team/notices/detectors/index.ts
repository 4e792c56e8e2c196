export { type AttentionNotice, createAttentionDetector } from './attention'
export { completionMessage, createCompletionDetector, type StageCompletion, stageTag } from './completion'
export { placeOf, type StagePlace, watchTurns } from './turns'
