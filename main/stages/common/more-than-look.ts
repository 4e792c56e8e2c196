// Whether an agent that is to change nothing may have done so all the same: what changes meanwhile is the user's otherwise.

import { fieldsOf, listOf, textOf } from '../../../common/json'
import type { TurnEvent } from '../../agents'

const LOOKS = /^(?:Read|Grep|Glob|LS|WebFetch|WebSearch|(?:Task|Todo)\w*)$/

/** Whatever comes of it: a command that fails may have written before. */
export const doesMoreThanLook = ({ type, message }: TurnEvent): boolean =>
  type === 'assistant' &&
  listOf(fieldsOf(message).content)
    .map(fieldsOf)
    .some(item => item.type === 'tool_use' && !LOOKS.test(textOf(item.name) ?? ''))
