const LONGEST = 100

/** A repository's name from the project's: "Field Ops App" gets "field-ops-app". Letters with an accent only separate. */
export const slugify = (projectName: string) =>
  projectName
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, LONGEST)
    .replace(/^-|-$/g, '') || 'untitled'
