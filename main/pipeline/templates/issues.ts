import type { FileIssue } from '../../session/records'

/** A file that isn't meant for this at all has thousands of them. */
const MOST = 100

/** What the service says about a file, whichever of its names for the parts it uses. */
export const issuesOf = (list: unknown): FileIssue[] =>
  (Array.isArray(list) ? list.slice(0, MOST) : []).flatMap(entry => {
    const { field, path, issue, message, line } = Object(entry)
    const said = issue ?? message
    if (!said) return []
    return [
      {
        field: String(field ?? path ?? 'file'),
        issue: String(said),
        line: Number.isFinite(line) ? line : null,
      },
    ]
  })
