const literal = (path: string) => `:(literal)${path}`

/** Paths as arguments: never options, and no character in them means anything but itself. */
export const literalPaths = (paths: readonly string[]): string[] =>
  paths.length ? ['--', ...paths.map(literal)] : []

const MANY = 100

/** The same for a command that takes them in no other way: of many, it tells about all files there are. */
export const literalPathsIfFew = (paths: readonly string[]): string[] =>
  paths.length > MANY ? [] : literalPaths(paths)

/** For as many files as tests or a package manager may write: a command line has an end, on Windows after some hundred. */
export const PATHS_FROM_INPUT = ['--pathspec-from-file=-', '--pathspec-file-nul']

/** The same paths as `only`, for a command that has `FROM_INPUT`. */
export const asInput = (paths: readonly string[], exceptPaths: readonly string[] = []): string =>
  [...paths.map(literal), ...exceptPaths.map(path => `:(exclude,literal)${path}`)].join('\0')
