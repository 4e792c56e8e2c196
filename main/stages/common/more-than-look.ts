// Some agents are only to look at the files. When one of them uses a tool that could change something, the changes in the
// folder may be the agent's. Otherwise they are the user's, and stay.

import { fieldsOf, listOf, textOf } from '../../../common/json'
import type { TurnEvent } from '../../agents'

/** Tools that change nothing. */
const LOOKING_TOOLS = /^(?:Read|Grep|Glob|LS|WebFetch|WebSearch|(?:Task|Todo)\w*)$/

export const isLookingTool = (name: string): boolean => LOOKING_TOOLS.test(name)

/**
 * Whether the agent begins to use a tool that could change something. Its success doesn't matter: a command that fails
 * may have written something before.
 */
export const doesMoreThanLook = ({ type, message }: TurnEvent): boolean =>
  type === 'assistant' &&
  listOf(fieldsOf(message).content)
    .map(fieldsOf)
    .some(item => item.type === 'tool_use' && !isLookingTool(textOf(item.name) ?? ''))

/** Commands that change nothing, unless their output goes into a file. */
const LOOKING_COMMANDS =
  /^(?:cd|pwd|ls|cat|head|tail|wc|tree|stat|file|which|grep|rg|git (?:log|status|diff|show|ls-files|blame))(?![\w-])[^>`$]*$/

/** "2>&1" and "2>/dev/null" */
const ERRORS_ELSEWHERE = /\d?>(?:&\d|\s*\/dev\/null)/g

/** Whether a command line has nothing but such commands: "cd app && git status | head". An empty one may be anything. */
export const onlyLooks = (commandLine: string): boolean =>
  commandLine
    .replaceAll(ERRORS_ELSEWHERE, '')
    .split(/&&|\|\|?|[;\n]/)
    .every(command => LOOKING_COMMANDS.test(command.trim()))
