// The form of the ids that screens send, as those of members, conversations, comments and files. What comes over the bridge may be
// anything, so it is checked first.

export const ID = /^[\w-]{1,80}$/

export const isId = (value: unknown): value is string => typeof value === 'string' && ID.test(value)
