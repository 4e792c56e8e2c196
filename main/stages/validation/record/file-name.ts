// Where this computer keeps what it alone knows of a project's validation.

/** Ids come from the service, and stand in names of files. */
export const fileNameOf = (projectId: string, ending: string): string =>
  `stage09/${projectId.replace(/[^\w-]/g, '_')}.${ending}`
