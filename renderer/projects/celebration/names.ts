/** The names of projects that are celebrated. */
export const EGG_ID = 'wobbo'

/** In the form that `normalizeProjectName` gives names. */
const NAMES: ReadonlySet<string> = new Set(['wobbo', 'mrwobbo', 'wobbochan', 'ウォッボ'])

/**
 * Only the name's letters and digits, in lower case and without accents. Marks that make another letter of one stay, as in
 * "ボ" from "ホ".
 */
export const normalizeProjectName = (name: string) =>
  name
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .normalize('NFC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '')

/** The celebration for a project of that name. Null for almost every name. */
export const findEgg = (name: string) => (NAMES.has(normalizeProjectName(name)) ? EGG_ID : null)
