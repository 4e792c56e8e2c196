/** How a new repository is called. */

/** GitHub takes no longer names. */
const MAX_LENGTH = 100

/** "Field Ops App" → "field-ops-app". Whatever isn't a plain letter or digit, accented letters too, becomes a hyphen. */
export const slugify = (projectName: string) =>
  projectName
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, MAX_LENGTH)
    .replace(/^-|-$/g, '') || 'untitled'
