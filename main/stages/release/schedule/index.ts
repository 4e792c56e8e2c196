// Releases that wait for their time.

export { watchSchedules } from './clock'
export { cancelSchedule, runScheduled, schedule } from './operations'
