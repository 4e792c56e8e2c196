// Asks the live version's container which variables it was started with: another computer may have released it.

import { randomBytes } from 'node:crypto'
import { shellQuoted } from '../../../../core/process'
import { within } from '../../../../core/time-limit'
import { onHost } from '../../../../deploy/host/on-host'
import { isVariableName } from '../../../common/deploying/setup/variables'
import type { RunningVariables, Stage10Memory } from '../../memory'
import { contextFor } from '../live'

const DIGEST_MS = 15_000

/** Gives docker's list of variables as lines "NAME hex", where the hex digits stand for "NAME=value". */
const VARIABLES = `{{range .Config.Env}}{{index (split . "=") 0}} {{printf "%x" .}}{{println}}{{end}}`

/**
 * Reads the variables' names and digests. The values stay on the host. The host prints two lists with a "#" in between: those of the
 * container and those of its image. Null: nothing is live there, or it can't be asked. Never throws.
 */
export async function readRunning(record: Stage10Memory): Promise<RunningVariables | null> {
  const container = record.live?.container
  if (!container) return null
  const salt = randomBytes(16).toString('hex')
  const digests = `while read -r name hex; do
  [ -z "$name" ] || echo "$name $(printf %s ${salt}"$hex" | { sha256sum 2>/dev/null || shasum -a 256; } | cut -c1-16)"
done`
  const imageAndVariables = shellQuoted(`{{println .Image}}${VARIABLES}`)
  const script = `seen=$(docker inspect --format ${imageAndVariables} ${shellQuoted(container)}) || exit 1
echo "$seen" | tail -n +2 | ${digests}
echo '#'
docker image inspect --format ${shellQuoted(VARIABLES)} "$(echo "$seen" | head -n 1)" | ${digests}`
  try {
    const context = await contextFor(record, within(DIGEST_MS))
    const { stdout, code } = await onHost(context, script, { echo: false, isPrivate: true })
    if (code !== 0) return null
    const [ofContainer = {}, image = {}] = stdout.split('#\n').map(digestsIn)
    const ofImage = Object.keys(image).filter(name => image[name] === ofContainer[name])
    return { container, salt, digests: ofContainer, ofImage }
  } catch {
    return null
  }
}

const digestsIn = (listed: string): Record<string, string> =>
  Object.fromEntries(
    listed
      .split('\n')
      .map(line => line.split(' ') as [string, string])
      .filter(([name]) => isVariableName(name)),
  )
