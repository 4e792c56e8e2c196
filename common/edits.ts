// How the log of a run says that somebody has edited the stage's result. The service looks for such lines, too: an approval
// counts only for the edits that it has seen.

/** An edit's line begins so. What was edited follows as JSON. */
export const EDIT_LINE = 'plovin:event {"type":"decision"'

/** Up to which line somebody has read the log of each run, by the run's id. */
export type SeenLines = Record<string, number>
