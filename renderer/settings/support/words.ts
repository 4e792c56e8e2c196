/** Stands wherever files may be shared. */
export const BLOCKED_NOTE =
  '.env files, keys, the .git folder and credentials stay blocked. Secrets written inside the code itself might not be detected.'
