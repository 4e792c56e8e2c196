/** The names of projects that are celebrated. */
export const EGG_ID = 'wobbo'

/** As `normalizeProjectName` leaves them. */
const NAMES: ReadonlySet<string> = new Set(['wobbo', 'mrwobbo', 'wobbochan', 'ウォッボ'])

/** Letters and digits alone, without accents; marks that make another letter of one, as in kana, stay with it. */
export const normalizeProjectName = (name: string) =>
  name
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .normalize('NFC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '')

/** The celebration that the name calls for. */
export const findEgg = (name: string) => (NAMES.has(normalizeProjectName(name)) ? EGG_ID : null)
