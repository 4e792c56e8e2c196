// Applications that die in the middle of a release. Whatever they had begun, customers find a version that answers.

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { describeOnHost, freePort } from '../../../../test/deploy-host'
import { server } from '../../test-deploy/drive/for-tests'
import { type Application, type Clicks, click, Died, startApplication } from '../../whole-applications'
import { validatedShop } from './for-tests'

/** Odd, so that some moments lie before a command and some behind. */
const EVERY = process.env.PLOVIN_EVERY_KILL ? 1 : 5

await describeOnHost('production', host => {
  type Shop = Awaited<ReturnType<typeof validatedShop>>
  const folder = host.engine.folder
  const dies = join(folder, 'dies')
  const count = join(folder, 'count')
  /** Ends the application before its so many-th command on the host when the number is odd, right behind it when it is even. */
  const deadly = join(folder, 'deadly-ssh')
  writeFileSync(
    deadly,
    `#!/bin/sh
# The connection that all commands share is none of them.
case "$*" in *ControlMaster=yes*) exec ${host.sshCommand} "$@" ;; esac
printf .. >> ${count}
at=$(wc -c < ${count})
dies=$(cat ${dies})
if [ $((at - 1)) -eq "$dies" ]; then kill -9 $DYING_APPLICATION; exit 1; fi
if [ "$at" -ne "$dies" ]; then exec ${host.sshCommand} "$@"; fi
${host.sshCommand} "$@"
kill -9 $DYING_APPLICATION
`,
    { mode: 0o755 },
  )
  const options = { runFullValidation: false }
  const clicks: Clicks<'deploy_production'> = ({ phase, approves, blockers, error }) => {
    // What was cut off before its first word can't be tried again, and says so.
    const isGone = phase === 'failed' && error?.includes('deploy anew')
    if ((phase === 'failed' || phase === 'interrupted') && !isGone) return ['retry']
    if (!approves) return null
    expect({ phase, blockers, error }).toMatchObject({ blockers: [] })
    return ['deploy', 'DEPLOY', options, approves.mark]
  }

  /** The application puts production in order by itself as well, and then a click comes too early. */
  const clickThrough = (app: Application, t: Shop): Promise<void> =>
    click(app, t.id, 'deploy_production', clicks).catch(error => {
      if (!/^busy: /.test(error.message)) throw error
      return clickThrough(app, t)
    })

  async function release(t: Shop, settings = t.addresses): Promise<void> {
    const app = await startApplication(t, { settings })
    await clickThrough(app, t)
    app.end()
  }

  /** Gives how often it was ended. */
  async function releaseThrough(t: Shop, answered: () => Promise<unknown>, every = EVERY): Promise<number> {
    for (let life = 1; ; life++) {
      expect(life).toBeLessThan(100)
      writeFileSync(dies, String(life * every))
      writeFileSync(count, '')
      try {
        await release(t, { ...t.addresses, PLOVIN_SSH_COMMAND: deadly })
        return life - 1
      } catch (error) {
        if (!(error instanceof Died)) throw error
        await answered()
      }
    }
  }

  test('customers are served at every moment of a release, whichever command is the last', async () => {
    const t = await validatedShop(host)
    await t.validated(server('one'))
    expect(await releaseThrough(t, async () => {})).toBeGreaterThan(1)
    expect(await t.buy()).toBe('200 one')
    await t.validated(server('two'))
    const served = async () => expect(await t.buy()).toMatch(/^200 (?:one|two)$/)
    expect(await releaseThrough(t, served)).toBeGreaterThan(1)
    expect(await t.buy()).toBe('200 two')
  })

  test('where a new version takes the place of the old one, the next start brings an answer back', async () => {
    const port = await freePort()
    const t = await validatedShop(host, { ports: [{ container: 3000, host: port }] })
    await t.validated(server('one'))
    await release(t)
    expect(await t.buy()).toBe('200 one')
    await t.validated(server('two'))
    const comesBack = async () => {
      // Nobody opens the project.
      const app = await startApplication(t, { settings: t.addresses })
      await expect.poll(t.buy).toMatch(/^200 (?:one|two)$/)
      await app.idle('deploy_production')
      app.end()
    }
    // What is left after the first end takes few commands.
    expect(await releaseThrough(t, comesBack, Math.min(EVERY, 3))).toBeGreaterThan(1)
    expect(await t.buy()).toBe('200 two')
  })
})
