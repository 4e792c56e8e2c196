// Asks whether the host still has what "Roll back" would start. The user may have chosen another host since, or cleaned it.

import { hostLabel } from '../../../../connectors'
import { shellQuoted } from '../../../../core/process'
import { within } from '../../../../core/time-limit'
import { presenceScript } from '../../../../deploy/host/ask-docker'
import { onHost } from '../../../../deploy/host/on-host'
import { imageToRun, isBuilt } from '../../../../deploy/host/passed'
import type { Stage10Memory } from '../../memory'
import { contextFor } from '../live'
import { calledOf, rollbackTarget } from '../versions'

const ASK_MS = 8000

/** The release that can't be brought back any more, and why. Null: it is there, or nobody can tell. Never throws. */
export async function readGone(record: Stage10Memory): Promise<Stage10Memory['goneTarget']> {
  const target = rollbackTarget(record)
  const entry = target && record.entries[target.id]
  if (!target || !entry || target.route !== 'docker' || !record.host || !isBuilt(entry.plan)) return null

  const { plan, applied } = entry
  const image = shellQuoted(imageToRun({ plan, environment: 'production' }))
  // Without its container, the version is started anew from its image, and needs the file with its variables.
  const variablesFile = shellQuoted(`${plan.container}.env`)
  const variables = applied?.names.length ? ` && [ -e "$HOME"/.plovin/${variablesFile} ]` : ''
  const startableTest = `docker container inspect ${shellQuoted(plan.container)} >/dev/null 2>&1 || { docker image inspect ${image} >/dev/null 2>&1${variables}; }`
  try {
    const context = await contextFor(record, within(ASK_MS))
    const { code, stdout } = await onHost(context, presenceScript(startableTest), { echo: false })
    if (code !== 0 || !/^gone$/m.test(stdout)) return null
  } catch {
    return null
  }

  const hostNow = hostLabel(record.host)
  const version = calledOf(record, target)
  const why =
    plan.host && plan.host !== hostNow
      ? `${version} was released on ${plan.host}, and isn’t on ${hostNow}: choose that host again (Integrations → Docker) to go back to it.`
      : `${version} is gone from ${hostNow}: deploy its commit to test again to release it.`
  return { deploymentId: target.id, why }
}
