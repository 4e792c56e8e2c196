/** Texts at the beginning and in the middle of a sentence. */

export const capitalized = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)

export { uncapitalized } from '../../../common/texts'
