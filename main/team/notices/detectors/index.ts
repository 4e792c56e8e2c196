export { type AttentionNotice, attentionOf } from './attention'
export { completionMessage, completionOf, type StageCompletion, stageTag } from './completion'
export { placeOf, type StagePlace, watchTurns } from './turns'
