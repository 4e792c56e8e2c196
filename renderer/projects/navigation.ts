/** Given along to the projects screen so that it asks for a new project at once. */
export const NEW_PROJECT = { newProject: true } as const
export const wantsNewProject = (state: unknown) =>
  (state as Partial<typeof NEW_PROJECT> | null)?.newProject === true
