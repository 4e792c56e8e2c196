// Checks what the screens send about comments, before any of it goes to the service.

import { givenText } from '../../../common/json'
import { LONGEST } from '../../../common/limits'
import { isId } from '../../core/ids'
import { fail, ok, type Result } from '../../core/result'
import type { CommentAnchor } from '../records'

export interface NewComment {
  text: string
  anchor?: Partial<CommentAnchor> | null
  /** The id of the comment that this one answers. */
  parentId?: string | null
  /** The version that the author looks at. */
  version?: number | null
}

/** The stage whose agent has got the comment as a change request. By it, the run that takes up the request is found. */
export interface ChangeRequestLink {
  projectId: string
  stageNumber: number
  /** The number of the stage's newest run at that time. Null: there was none. */
  afterRun: number | null
}

/** What has arrived for a record of this form: any field may be missing, or have another type. */
type Sent<T> = { [K in keyof T]?: unknown } | null | undefined

export const refused = (message: string) => fail('validation_failed', message)

/** The comment as it goes to the service. What its author hasn't said is left out. */
export function cleanComment(input: Sent<NewComment>): Result<NewComment> {
  const text = givenText(input?.text)
  if (!text) return refused('Write the comment first.')
  if (text.length > LONGEST.comment) return refused(`Keep the comment under ${LONGEST.comment} characters.`)
  const parentId = input?.parentId ?? null
  if (parentId !== null && !isId(parentId)) return refused('Unknown comment to reply to.')
  const anchor = cleanAnchor(input?.anchor as Sent<CommentAnchor>)
  const version = wholeNumber(input?.version)
  return ok({
    text,
    ...(anchor && { anchor }),
    ...(parentId && { parentId }),
    ...(version && version > 0 && { version }),
  })
}

function cleanAnchor(anchor: Sent<CommentAnchor>): CommentAnchor | null {
  const section = shortText(anchor?.section, LONGEST.section)
  const line = wholeNumber(anchor?.line)
  const quote = shortText(anchor?.quote, LONGEST.quote)
  return section !== null || line !== null || quote !== null ? { section, line, quote } : null
}

export function cleanLink(link: Sent<ChangeRequestLink>): ChangeRequestLink | null {
  const stageNumber = wholeNumber(link?.stageNumber)
  if (!isId(link?.projectId) || !stageNumber || stageNumber < 1) return null
  return { projectId: link.projectId, stageNumber, afterRun: wholeNumber(link.afterRun) }
}

const wholeNumber = (value: unknown) => (Number.isInteger(value) ? (value as number) : null)

const shortText = (value: unknown, longest: number) => givenText(value, longest) || null
