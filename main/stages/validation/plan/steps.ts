// Reads the steps of a scenario out of an agent's plan, and checks that the browser can take them.

import { isObject, oneLine } from '../../common/text'
import type { ValidationStep } from '../records'

export const MAX_STEPS = 12
const LONGEST = { path: 300, text: 200 }

/** Null: the browser has no such step. */
export function stepOf(value: unknown): ValidationStep | null {
  if (!isObject(value)) return null
  const { action } = value
  if (action === 'screenshot') return { action }
  if (action === 'goto') {
    const path = pathOf(value.path)
    return path === null ? null : { action, path }
  }
  if (action === 'expect_status') {
    const status = statusOf(value.status)
    return status === null ? null : { action, status }
  }
  if (action !== 'expect_text' && action !== 'click') return null
  const text = oneLine(value.text, LONGEST.text)
  return text ? { action, text } : null
}

/** A path on the validated address, or null. What begins with "//" or "/\" names another host. */
export function pathOf(value: unknown): string | null {
  const path = oneLine(value, LONGEST.path)
  return /^\/(?![/\\])/.test(path) ? path : null
}

function statusOf(value: unknown): number | null {
  const status = typeof value === 'string' && value.trim() ? Number(value) : (value ?? 200)
  return Number.isInteger(status) && Number(status) >= 100 && Number(status) <= 599 ? Number(status) : null
}

/** Whether the steps expect anything. Without that, they would pass on any page. */
export const expectsSomething = (steps: readonly ValidationStep[]): boolean =>
  steps.some(({ action }) => action === 'expect_status' || action === 'expect_text')

/**
 * All steps, or a text on why the scenario can't be walked. A single bad step is enough for that: without the step, the
 * scenario would show something else than its name says.
 */
export function stepsOf(value: unknown): ValidationStep[] | string {
  const planned = Array.isArray(value) ? value : []
  const steps = planned.flatMap(step => stepOf(step) ?? [])
  const badIndex = planned.findIndex(step => !stepOf(step))
  if (badIndex >= 0) return `Plovin can’t run its step ${badIndex + 1}`
  if (steps.length > MAX_STEPS) return `it has more than ${MAX_STEPS} steps`
  if (steps[0]?.action !== 'goto') return 'it doesn’t start with goto'
  return expectsSomething(steps) ? steps : 'it expects nothing of the pages'
}
