// Waits until SonarQube has processed the scanner's analysis. Before that, its results are about older code.

import { setTimeout as wait } from 'node:timers/promises'
import type { ScannerAccess } from '../../../../connectors'
import type { CheckContext } from '../../definition'
import { mayPass, sonar } from './client'

/** How long SonarQube's compute engine may take. */
const CE_TIMEOUT_MS = 15 * 60_000
const POLL_MS = 2500

/** SonarQube's background task that processes an analysis. */
interface Task {
  status: string
  analysisId?: string
  errorMessage?: string
}

type Processed =
  | { is: 'done'; analysisId: string | null }
  /** SonarQube can't use the analysis. */
  | { is: 'refused'; why: string | null }
  /** SonarQube doesn't say what has become of it. */
  | { is: 'lost'; why: string }

export async function untilProcessed(
  { signal, log, progress, timeoutMs }: Pick<CheckContext, 'signal' | 'log' | 'progress' | 'timeoutMs'>,
  access: ScannerAccess,
  taskId: string,
): Promise<Processed> {
  const deadline = Date.now() + Math.min(CE_TIMEOUT_MS, timeoutMs)
  // The scan itself ends at 78% of the check's progress.
  let fraction = 0.78
  let lastStatus = ''
  while (Date.now() < deadline && !signal.aborted) {
    let task: Task = { status: 'UNKNOWN' }
    try {
      task = (await sonar<{ task: Task }>(access, 'GET', '/api/ce/task', { id: taskId }, signal)).task ?? task
    } catch (error) {
      // After an error that may pass by itself, as of the network, the next look tells more.
      if (!mayPass(error)) return { is: 'lost', why: (error as Error).message }
    }
    const { status, analysisId = null, errorMessage = null } = task
    if (status !== lastStatus) {
      const words = status.toLowerCase().replace('_', ' ')
      log(`Background task ${words}`, status === 'FAILED' ? 'error' : 'info')
      lastStatus = status
    }
    if (status === 'SUCCESS') return { is: 'done', analysisId }
    if (status === 'FAILED' || status === 'CANCELED') return { is: 'refused', why: errorMessage }
    fraction = Math.min(0.95, fraction + 0.02)
    progress(`${Math.round(fraction * 100)}%`, fraction)
    await wait(POLL_MS, undefined, { signal }).catch(() => {})
  }
  return { is: 'lost', why: 'It hasn’t processed the analysis in time.' }
}
