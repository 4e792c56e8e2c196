// Where the user can mend what has failed. A failure carries it from where it is made to the screen that shows it.

export type WayOn =
  /** "design": the screens, in the tool that they are drawn with. "address": the one of the project's repository. */
  | { open: 'pipeline' | 'repositories' | 'design' | 'address' }
  /** Without a tool: the list of them. */
  | { open: 'integrations'; toolId?: string }
  /** What the application brings itself: the button installs it, and what waits for it goes on. */
  | { open: 'install'; toolId: string }

export const inIntegrations = (toolId?: string): WayOn => ({
  open: 'integrations',
  ...(toolId && { toolId }),
})

export const wayOf = (failure: { data?: Record<string, unknown> } | null): WayOn | null =>
  (failure?.data?.way as WayOn | undefined) ?? null

/** The tool to be mended. */
export const toolOf = (way: WayOn | null): string | null => (way && 'toolId' in way && way.toolId) || null
