// The records of tasks as their files have them, and of the design that they refer to.

/** What a task file says. */
export interface TaskFile {
  /** The task's number with at least three digits, as the command pack writes it: "007" */
  vaskId: string
  title: string
  feature: string | null
  area: string | null
  priority: string | null
  estimate: string | null
  /** Ids of the tasks that must be closed before. */
  dependsOn: string[]
  /** The file's path in the checkout: ".vask/tasks/feature-login/007-sign-in.md". Empty for a task without a file. */
  file: string
  /** The status as the file has it: "para implementar" */
  vaskStatus: string | null
}

/** What a turn can see of the approved design. */
export interface DesignFacts {
  /** The checkout has the list of its screens. */
  screens: boolean
  /** The turn can use Pen.dev. */
  pen: boolean
  /** The turn can use Figma. */
  figma: boolean
}
