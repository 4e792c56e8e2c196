export { initInterruptions, type RunService, ready, sessionChanged } from './interruptions'
export { listProcesses, stopProcesses } from './processes'
export { askToQuit, registerWorkGuard } from './quit'
export { describeWork, guardWork, type WorkItem, workInFlight } from './work'
