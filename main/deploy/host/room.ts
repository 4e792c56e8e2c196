// Before the live version stops for the next one: whether that one can be made at all. On a full disk neither of them would start
// any more, and the address would lead to nothing until somebody makes room.

import { shellQuoted } from '../../core/process'
import { StepError } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { tail } from '../steps/text'
import { onHost } from './on-host'
import { imageToRun, isBuilt } from './passed'
import { dockerProblem } from './transfer-image'

/** How much a version may write at its start. */
const LEAST_KB = 100_000

/**
 * Throws when the disk is full, or the container can't be made for another reason. Docker is asked to make one, which says more than any
 * figure. A new version also needs room for what it writes.
 */
export async function mustHaveRoom(context: StepContext): Promise<void> {
  const { plan } = context
  const checkImage = 'docker image inspect "$image" >/dev/null 2>&1'
  const script = `if image=$(docker container inspect --format '{{.Image}}' ${shellQuoted(plan.container)} 2>/dev/null); then
  # It only has to be started again, and may have outlived its image.
  ${checkImage} || exit 0
else
  image=${shellQuoted(imageToRun(context))}
  free=$(df -Pk "$(docker info --format '{{.DockerRootDir}}')" 2>/dev/null | awk 'NR == 2 { print $4 }')
  if [ "\${free:-${LEAST_KB}}" -lt ${LEAST_KB} ]; then echo "no space left on device: $free KB" >&2; exit 1; fi
  ${isBuilt(plan) ? '' : `# It comes from its registry.\n  ${checkImage} || exit 0`}
fi
trial=$(docker create --pull=never "$image" true) && docker rm -v "$trial" >/dev/null`
  const { code, stderr } = await onHost(context, script, { echo: false })
  if (code === 0) return
  const why = tail(stderr, 1) || `exit ${code}`
  throw (
    dockerProblem(stderr, context) ??
    new StepError(`${plan.version} can’t be started on ${plan.host}: ${why}`)
  )
}
