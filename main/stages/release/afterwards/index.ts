// What follows a release by itself.

export { lookAtStops, scheduleStop, unscheduleStop } from './stops/stops'
export { endValidation, validateRelease } from './validate'
