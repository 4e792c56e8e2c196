/** Said wherever the user can share project files: what support can't read even then. */
export const BLOCKED_NOTE =
  '.env files, keys, the .git folder and credentials stay blocked. Secrets written inside the code itself might not be detected.'
