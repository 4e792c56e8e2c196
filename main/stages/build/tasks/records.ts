/** What a task file says. */
export interface TaskFile {
  /** At least three digits: "007". The command pack's own name for it. */
  vaskId: string
  title: string
  feature: string | null
  area: string | null
  priority: string | null
  estimate: string | null
  /** Ids of the tasks that must be closed before. */
  dependsOn: string[]
  /** In the checkout: ".vask/tasks/feature-login/007-sign-in.md". Empty: it has none. */
  file: string
  /** The word in the file. */
  vaskStatus: string | null
}

/** What a turn can see of the approved design. */
export interface DesignFacts {
  /** There is a list of its screens. */
  screens: boolean
  /** The design tools that are offered to the turn. */
  pen: boolean
  figma: boolean
}
