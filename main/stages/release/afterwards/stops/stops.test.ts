// The version before a release, on a real host: it is stopped in its time, and never while somebody is led to it.

import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { describeOnHost } from '../../../../../test/deploy-host'
import { ENDS } from '../../../../deploy/host/for-tests'
import { activeWorkspaceId } from '../../../../session'
import { testedShop } from '../../../test-deploy/drive/for-tests'
import { runStops, scheduleStop, unscheduleStop } from './stops'

const HOUR_MS = 3_600_000

await describeOnHost('earlier versions', host => {
  const { docker } = host.engine

  test('are stopped after their hour, unless somebody has gone back to them', async () => {
    const t = await testedShop(host)
    // Without deployments the stops get no `deploymentId`, so `logStop` finds no release and
    // writes nothing.
    const record = { project: { id: t.id }, workspaceId: activeWorkspaceId(), deployments: [] } as never
    const start = (name: string, port: number) => {
      const labels = { project: t.id, environment: 'production', version: name, port }
      const args = Object.entries(labels).flatMap(([key, value]) => ['--label', `plovin.${key}=${value}`])
      docker(
        'run',
        '-d',
        '--name',
        name,
        ...args,
        'node:22-slim',
        'node',
        '-e',
        `${ENDS}setInterval(() => {}, 1e6)`,
      )
    }
    const running = () => docker('ps', '--format', '{{.Names}}').split('\n').filter(Boolean).sort()
    start('one', 24_000)
    start('two', 24_001)
    start('three', 24_002)
    const target = { forward_scheme: 'http', forward_host: '127.0.0.1', forward_port: 24_001 }
    const served = { certificate_id: 0, ssl_forced: false, http2_support: false, enabled: true }
    t.proxy.hosts.push({ id: 1, domain_names: ['shop.example.com'], ...target, ...served })
    scheduleStop(record, 'one', 'hour')
    scheduleStop(record, 'two', 'hour')
    scheduleStop(record, 'three', 'day')

    // Another host has the same ports.
    const elsewhere = { ...target, forward_host: '10.0.0.9', forward_port: 24_000 }
    // Container `one` has port 24000 too, so matching by port alone would take it for the version
    // in use and keep it running.
    t.proxy.hosts.push({ id: 2, domain_names: ['blog.example.com'], ...elsewhere, ...served })

    await runStops()
    expect(running()).toEqual(['one', 'three', 'two'])
    // `one` and `two` were planned just before this moment, so both are due then, while `three`
    // still has most of its day.
    const later = Date.now() + HOUR_MS + 1
    // One failure for each of the two due stops: both are put off by five minutes instead of being
    // dropped.
    t.proxy.plan('GET /api/nginx/proxy-hosts', 500, 500)
    await runStops(later)
    expect(running()).toEqual(['one', 'three', 'two'])
    // `one` is stopped at the second attempt. `two` is still served, so its stop is dropped and it
    // runs on.
    await runStops(later + HOUR_MS)
    expect(running()).toEqual(['three', 'two'])

    // Nobody asks for the one that serves again any more.
    t.proxy.hosts[0]!.forward_port = 24_002
    unscheduleStop(record, 'three')
    // No stop is left by now, so `two` goes on although the proxy has moved to `three`.
    await runStops(later + 24 * HOUR_MS)
    expect(running()).toEqual(['three', 'two'])
    scheduleStop(record, 'two', 'hour')
    // `scheduleStop` counts from the real clock, so the extra hour covers the time that the test
    // itself has taken.
    await runStops(later + HOUR_MS)
    expect(running()).toEqual(['three'])

    // Somebody goes back to it in the very moment in which it is stopped.
    const [stops, goesOn] = ['stops', 'goes-on'].map(name => join(host.engine.folder, name)) as [
      string,
      string,
    ]
    const slow = join(host.engine.folder, 'slow-ssh')
    const waits = `touch ${stops}; while [ ! -e ${goesOn} ]; do sleep 0.05; done`
    // Only `docker stop` is held up, until the second file exists. Other commands go straight
    // through.
    const script = `#!/bin/sh\ncase "$*" in *"docker stop"*) ${waits};; esac\nexec ${host.sshCommand} "$@"\n`
    writeFileSync(slow, script, { mode: 0o755 })
    t.settings({ ...t.addresses, PLOVIN_SSH_COMMAND: slow })
    t.proxy.hosts[0]!.forward_port = 24_001
    scheduleStop(record, 'three', 'hour')
    const stopped = runStops(later + HOUR_MS)
    // The first look at the proxy comes before `docker stop`, so once this file exists it has
    // found nobody led to `three`. The second look then sees the changed port and starts the
    // container again.
    await expect.poll(() => existsSync(stops)).toBe(true)
    t.proxy.hosts[0]!.forward_port = 24_002
    writeFileSync(goesOn, '')
    await stopped
    expect(running()).toEqual(['three'])

    // Nobody can go back so far any more. This one has a volume that is nobody else's.
    const labels = ['--label', `plovin.project=${t.id}`, '--label', 'plovin.environment=production']
    // Never started, it has a finishing time in the year 1 and so counts as long ended. Only its
    // own volume keeps it from being removed.
    docker('create', '--name', 'orders', ...labels, '-v', '/data', 'node:22-slim', 'node')
    t.proxy.hosts[0]!.enabled = false
    scheduleStop(record, 'three', 'hour')
    await runStops(later + 8 * 24 * HOUR_MS)
    // `one` and `two` ended over a week before the time passed in, so they are gone. `three`
    // stays, since the list used for the removal was made while it still ran.
    expect(docker('ps', '--all', '--format', '{{.Names}} {{.State}}')).toBe('orders created\nthree exited')
  })
})
