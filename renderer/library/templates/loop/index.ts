/** What a loop template has in the editor that others don't have. */
export { LoopBody } from './loop-body'
