/** Texts at the beginning and in the middle of a sentence. */

export const capitalized = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)

/** Names later in the text stay as they are. */
export const uncapitalized = (text: string) => text.charAt(0).toLowerCase() + text.slice(1)
