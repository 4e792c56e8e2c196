// The ids by which screens name members, conversations, messages and files.

export const ID = /^[\w-]{1,80}$/

export const isId = (value: unknown): value is string => typeof value === 'string' && ID.test(value)
