// Reads the list of what the service has found wrong in a file.

import type { FileIssue } from '../../session/records'

/** A file that isn't a pipeline file at all may have thousands of issues. */
const MOST_ISSUES = 100

/** The service's versions use different names for the same fields: all of them are understood. */
export const issuesOf = (list: unknown): FileIssue[] =>
  (Array.isArray(list) ? list.slice(0, MOST_ISSUES) : []).flatMap(entry => {
    const { field, path, issue, message, line } = Object(entry)
    const issueText = issue ?? message
    if (!issueText) return []
    return [
      {
        field: String(field ?? path ?? 'file'),
        issue: String(issueText),
        line: Number.isFinite(line) ? line : null,
      },
    ]
  })
