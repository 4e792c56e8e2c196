const literal = (path: string) => `:(literal)${path}`

/** Paths as arguments: never options, and no character in them means anything but itself. */
export const only = (paths: readonly string[]): string[] =>
  paths.length ? ['--', ...paths.map(literal)] : []

const MANY = 100

/** The same for a command that takes them in no other way: of many, it tells about all files there are. */
export const onlyFew = (paths: readonly string[]): string[] => (paths.length > MANY ? [] : only(paths))

/** For as many files as tests or a package manager may write: a command line has an end, on Windows after some hundred. */
export const FROM_INPUT = ['--pathspec-from-file=-', '--pathspec-file-nul']

/** The same paths as `only`, for a command that has `FROM_INPUT`. */
export const asInput = (paths: readonly string[], but: readonly string[] = []): string =>
  [...paths.map(literal), ...but.map(path => `:(exclude,literal)${path}`)].join('\0')
