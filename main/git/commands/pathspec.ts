/** Paths as arguments: never options, and no character in them means anything but itself. */
export const only = (paths: readonly string[]): string[] =>
  paths.length ? ['--', ...paths.map(path => `:(literal)${path}`)] : []
