// All that stage 06 does on its own once it was begun.

export { afterWork, answerWaitingMessages, drive, talkDrive } from './build'
export { fixDrive } from './fix'
export { hasFixesToDo, maybeStartReturned, returnDrive } from './return'
