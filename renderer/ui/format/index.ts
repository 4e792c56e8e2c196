/** The words for times, amounts, stages, tools and this machine, the same on every screen. */
export * from './numbers'
export * from './people'
export * from './platform'
export * from './stages'
export * from './text'
export * from './time'
export * from './tools'
