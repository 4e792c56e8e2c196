// The ids by which screens name members, conversations, files and AI teammates. What comes over the bridge may be anything.

export const ID = /^[\w-]{1,80}$/

export const isId = (value: unknown): value is string => typeof value === 'string' && ID.test(value)
