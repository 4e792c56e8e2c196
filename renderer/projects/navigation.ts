/** Navigating to the projects screen with this state opens its dialog for a new project. */
export const NEW_PROJECT = { newProject: true } as const

export const wantsNewProject = (state: unknown) =>
  (state as Partial<typeof NEW_PROJECT> | null)?.newProject === true
