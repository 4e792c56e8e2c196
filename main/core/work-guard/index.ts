// Guards the stages' work: asks before the application quits under it, and closes what was cut off all the same.

export { initInterruptions, ready, sessionChanged } from './interruptions'
export { askToQuit, leaveWork, noteWork, registerWorkGuard } from './quit'
export { describeWork, guardWork, type WorkItem, workInFlight } from './work'
