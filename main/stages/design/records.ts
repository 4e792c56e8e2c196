// What the screens of both design stages have in common.

/** A line of the log that the screen shows of a run. */
export interface StoryLine {
  /** The time, in ISO format. */
  at: string
  text: string
  tone: 'info' | 'command' | 'error' | 'success'
}
