// What follows a release by itself.

export { lookAtStops, scheduleStop, unscheduleStop } from './stops'
export { validateRelease } from './validate'
