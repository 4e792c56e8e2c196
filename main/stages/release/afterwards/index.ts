// What follows a release by itself.

export { lookAtStops, runStops, scheduleStop, unscheduleStop } from './stops/stops'
export { endValidation, validateRelease } from './validate'
