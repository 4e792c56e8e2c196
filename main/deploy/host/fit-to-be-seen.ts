// Asks a new version for its pages, right at its container, before the address is pointed to it.

import { setTimeout as wait } from 'node:timers/promises'
import { Canceled, StepError } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { setupName } from '../steps/text'
import { statusOnHost } from './until-it-answers'

const PAUSE_S = 3

/**
 * Throws when a page answers with an error of the server: then nobody is led to the new version. Only tests give `secondMs`, so
 * that the pause between two tries is short.
 */
export async function mustBeFitToBeSeen(context: StepContext, secondMs = 1000): Promise<void> {
  const { plan, setup, add, signal } = context
  const { hostPort, hostname, container, host } = plan
  if (hostPort === null) return
  for (const path of setup?.smokePaths ?? []) {
    /** 0 when there is no answer, or nothing on the host that could ask. Then the smoke test will tell. */
    const ask = async () => (await statusOnHost(context, hostPort, path, hostname)) ?? 0

    let status = await ask()
    if (status >= 500) {
      // The version may still be warming up.
      await wait(PAUSE_S * secondMs, undefined, { signal }).catch(() => {
        throw new Canceled()
      })
      status = await ask()
    }

    if (status) {
      add(`GET http://127.0.0.1:${hostPort}${path} on ${host} → ${status}`, status < 500 ? 'ok' : 'error')
    }
    if (status < 500) continue
    throw new StepError(
      `GET ${path} answered ${status} before anybody was led there`,
      [
        `The app fails at ${path}: its log on the host says why (docker logs ${container}).`,
        `The path changed: update the smoke paths in the ${setupName(context)}.`,
      ],
      // The product is to blame, and not the step's own tool.
      { toolId: null, code: 'unfit' },
    )
  }
}
