/** Texts at the beginning and in the middle of a sentence. */

export { capitalized, uncapitalized } from '../../../common/texts'
