import { slug } from '../../../common/texts'

const LONGEST = 100

/** A repository's name from the project's: "Gestão de Clínicas" gets "gestao-de-clinicas". */
export const slugify = (projectName: string) => slug(projectName, 'untitled', LONGEST)
