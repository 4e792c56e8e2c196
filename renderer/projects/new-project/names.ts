/** A repository's name from the project's: letters outside a to z separate words, as blanks do. */
export const slugify = (projectName: string) =>
  projectName
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '') || 'untitled'
