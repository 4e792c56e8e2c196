// All that stage 06 does on its own once it was begun.

export { afterWork, drive, takeUpTalk, talkDrive } from './build'
export { fixDrive } from './fix'
export { hasFixesToDo, maybeStartReturned, returnDrive } from './return'
