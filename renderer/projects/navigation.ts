/** Navigating to the projects screen with this state opens its dialog for a new project. */
export const NEW_PROJECT = { newProject: true } as const

export const wantsNewProject = (state: unknown) =>
  (state as Partial<typeof NEW_PROJECT> | null)?.newProject === true

interface TemplateWish {
  templateId: string
}

/** Navigating to the templates screen with this state opens this template there. */
export const openTemplate = (templateId: string): TemplateWish => ({ templateId })

export const wantedTemplate = (state: unknown): string | null =>
  (state as Partial<TemplateWish> | null)?.templateId ?? null
