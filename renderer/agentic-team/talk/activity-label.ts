/** Words what an AI teammate is doing while the user waits for its answer. */
import type { TalkActivity } from '../../../main/team/records'

/** "Atlas is thinking…", "Reading PRODUCT.md…" */
export function activityLabel(name: string, activity: TalkActivity): string {
  if (activity.phase !== 'tool') return `${name} is ${activity.phase}…`

  // The agent's program begins each line with a dot.
  const summary = activity.summary.replace(/^●\s*/, '')
  if (/^read\s/i.test(summary)) return `Reading ${summary.slice('Read '.length).trim()}…`
  if (/^(?:grep|glob)\s/i.test(summary)) return `${name} is searching the project…`
  return summary.endsWith('…') ? summary : `${summary}…`
}
