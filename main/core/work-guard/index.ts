export { initInterruptions, type RunService, ready, sessionChanged } from './interruptions'
export { askToQuit, leaveWork, noteWork, registerWorkGuard } from './quit'
export { describeWork, guardWork, type WorkItem, workInFlight } from './work'
