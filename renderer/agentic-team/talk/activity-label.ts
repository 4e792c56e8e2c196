import type { TalkActivity } from '../../../main/team/records'

/** What the teammate does, in a few words. */
export function activityLabel(name: string, activity: TalkActivity): string {
  if (activity.phase !== 'tool') return `${name} is ${activity.phase}…`
  const summary = activity.summary.replace(/^●\s*/, '')
  if (/^read\s/i.test(summary)) return `Reading ${summary.slice('Read '.length).trim()}…`
  if (/^(?:grep|glob)\s/i.test(summary)) return `${name} is searching the project…`
  return summary.endsWith('…') ? summary : `${summary}…`
}
