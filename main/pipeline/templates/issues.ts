import type { FileIssue } from '../../session/records'

/** What the service says about a file, whichever of its names for the parts it uses. */
export const issuesOf = (list: unknown): FileIssue[] =>
  (Array.isArray(list) ? list : []).flatMap(entry => {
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
