/** Previews of what a change of its template or pipeline file would do to a project. */
export { BlockedAlert, StageChanges } from './change-blocks'
export { NoticeCard, NoticeHint } from './notice-card'
export { STALE_PLAN_CODES } from './resync'
export { TemplateUpdateCard } from './template-update'
export * from './words'
