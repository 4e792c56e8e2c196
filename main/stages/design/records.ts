// What both design stages show alike.

/** One line of what happened in a run. */
export interface StoryLine {
  at: string
  text: string
  tone: 'info' | 'command' | 'error' | 'success'
}
