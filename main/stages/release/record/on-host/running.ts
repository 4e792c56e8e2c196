// What the live version was started with, as its container has it: another computer may have released it.

import { randomBytes } from 'node:crypto'
import { shellQuoted } from '../../../../core/process'
import { within } from '../../../../core/time-limit'
import { onHost } from '../../../../deploy/host/on-host'
import { isVariableName } from '../../../common/deploying/setup/variables'
import type { RunningVariables, Stage10Memory } from '../../memory'
import { contextFor } from '../live'

const DIGEST_MS = 15_000

const VARIABLES = `{{range .Config.Env}}{{index (split . "=") 0}} {{printf "%x" .}}{{println}}{{end}}`

/** Names and digests: the values stay on the host. Null: nothing is live there, or it can't be asked. Never throws. */
export async function readRunning(record: Stage10Memory): Promise<RunningVariables | null> {
  const container = record.live?.container
  if (!container) return null
  const salt = randomBytes(16).toString('hex')
  const digests = `while read -r name hex; do
  [ -z "$name" ] || echo "$name $(printf %s ${salt}"$hex" | { sha256sum 2>/dev/null || shasum -a 256; } | cut -c1-16)"
done`
  const script = `seen=$(docker inspect --format ${shellQuoted(`{{println .Image}}${VARIABLES}`)} ${shellQuoted(container)}) || exit 1
echo "$seen" | tail -n +2 | ${digests}
echo '#'
docker image inspect --format ${shellQuoted(VARIABLES)} "$(echo "$seen" | head -n 1)" | ${digests}`
  try {
    const context = await contextFor(record, within(DIGEST_MS))
    const { stdout, code } = await onHost(context, script, { echo: false, isPrivate: true })
    if (code !== 0) return null
    const [own = {}, image = {}] = stdout.split('#\n').map(digestsIn)
    const ofImage = Object.keys(image).filter(name => image[name] === own[name])
    return { container, salt, digests: own, ofImage }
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
