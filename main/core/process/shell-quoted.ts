/** The text as a single word of a POSIX shell's command line, whatever stands in it. */
export const shellQuoted = (text: string): string => `'${text.replaceAll("'", "'\\''")}'`
