import { slug } from '../../../common/texts'

const LONGEST = 100

/** Letters that are no others with an accent. */
const PLAIN: Record<string, string> = {
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
  ø: 'o',
  ł: 'l',
  đ: 'd',
  ð: 'd',
  þ: 'th',
  ı: 'i',
}

/** A repository's name from the project's: "Gestão de Clínicas" gets "gestao-de-clinicas". */
export const slugify = (projectName: string) =>
  slug(
    projectName.toLowerCase().replace(/[ßæœøłđðþı]/g, letter => PLAIN[letter]!),
    'untitled',
    LONGEST,
  )
