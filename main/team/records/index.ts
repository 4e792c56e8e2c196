// The team as the pipeline service and the screens know it.

export type * from './conversations'
export type * from './notices'
export type * from './people'
export type * from './teammates'
