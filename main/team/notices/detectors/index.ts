// Detectors find out from what is read of the stages what is news, and make notices of it.

export { type AttentionNotice, attentionOf } from './attention'
export { completionMessage, completionOf, type StageCompletion, stageTag } from './completion'
export { placeOf, type StagePlace, watchTurns } from './turns'
