// Releases on a real host behind a proxy that really forwards: whatever happens to one, a version that works answers.

import { expect, test } from 'vitest'
import { describeOnHost, freePort } from '../../../../../test/deploy-host'
import { beforeDocker, ENDS } from '../../../../deploy/host/for-tests'
import { runSingle } from '../../../../deploy/host/run-single'
import { whySilent } from '../../../../deploy/host/silence'
import { type TestStep, testSetup } from '../../../../deploy/steps/for-tests'
import { undoChanges } from '../../../../deploy/way-back/undo'
import { releaseStep, type TestRelease } from '../for-tests'
import { DOCKER_STEPS } from '.'
import { KEY, release, server, versionsOn, wayBack } from './for-tests'

await describeOnHost('production on a host', host => {
  const { engine } = host
  const { given, version, visit } = versionsOn(host)
  // Docker's own word for the container's state: a version that was stopped but kept says
  // "exited", while a removed one would make the command fail.
  const stateOf = (step: TestRelease) =>
    engine.docker('inspect', '--format', '{{.State.Status}}', step.plan.container)
  /** What another computer, or this one after a crash, does about it. */
  const putBack = async (step: TestStep) => {
    // Built from the saved plan and the deployment, not from the step's other state in memory, so
    // the undo has to manage with what was recorded before the interruption.
    const found = releaseStep({ ...given(), sha: null, plan: step.saved, deployment: step.deployment })
    const undone = await undoChanges(found)
    // An undo reports its failures in the list instead of throwing, so each entry has to be looked
    // at. The changes must also be gone from the saved plan, or they would be put back a second
    // time.
    expect(undone.filter(({ error }) => error)).toEqual([])
    expect(found.saved.changes).toEqual([])
    return undone
  }

  test('versions follow one another, and any computer brings an earlier one back', async () => {
    const one = version(server(1))
    const two = version(server(2))
    const three = version(server(3))
    const ports = []
    for (const [at, step] of [one, two, three].entries()) {
      // For the first release, the index is -1, which gives undefined and so null: nothing is live
      // yet.
      step.liveVersion = [one, two, three][at - 1]?.plan.version ?? null
      await release(step)
      expect(await visit()).toBe(`200 ${at + 1} ${KEY}`)
      ports.push(step.plan.hostPort)
    }
    expect(ports[0]).toBeGreaterThanOrEqual(24_000)
    // Two ports take turns, since the live version keeps its own until the switch: 24000, 24001,
    // then 24000 again if the first was free.
    expect(ports).toEqual([ports[0], ports[0]! + 1, ports[0]])
    // The first had the port that the third needed.
    expect([one, two, three].map(stateOf)).toEqual(['exited', 'running', 'running'])
    expect(three.plan.previous).toMatchObject({ container: two.plan.container })
    expect(three.entry.applied).toMatchObject({ names: ['KEY', 'TOKEN'], mapping: `3000:${ports[0]}` })

    // The second version's container still runs, so the rollback takes it as it is: the
    // container's name stays the same.
    const back = wayBack(two, three)
    await release(back)
    expect(await visit()).toBe(`200 2 ${KEY}`)
    expect(back.plan.container).toBe(two.plan.container)
    expect(back.plan.previous).toMatchObject({ container: three.plan.container })

    // The first version's container is gone: its variables aren't.
    engine.docker('rm', '-f', one.plan.container)
    // With the container removed, KEY can come only from the config in the release's entry, which
    // is what the rollback's setup is made from.
    const further = wayBack(one, back)
    await release(further)
    expect(await visit()).toBe(`200 1 ${KEY}`)

    // The live version has the port that it had.
    expect(further.plan.hostPort).toBe(three.plan.hostPort)
    // The third version's old port now belongs to the live one, so its container can't simply be
    // started as it was.
    await release(wayBack(three, further))
    expect(await visit()).toBe(`200 3 ${KEY}`)
  })

  test('a version that fails behind the switch is stopped, and a retry starts it again', async () => {
    const first = version(server(1))
    await release(first)
    // The server answers 404 to /missing, so the release fails at the smoke check, when visitors
    // have already been led to the new version.
    const setup = testSetup({ env: { KEY }, smokePaths: ['/missing'] })
    const second = version(server(2), { setup, liveVersion: first.plan.version })
    await expect(release(second)).rejects.toThrow('GET /missing answered 404')
    expect(await visit()).toBe(`200 2 ${KEY}`)
    await putBack(second)
    expect(await visit()).toBe(`200 1 ${KEY}`)
    expect([first, second].map(stateOf)).toEqual(['running', 'exited'])

    const { deployment, saved, plan } = second
    // The retry keeps the deployment and its saved plan, but begins with no changes, as the
    // earlier ones have been put back. Its setup leaves out the path that failed.
    const again = releaseStep({
      ...given(),
      sha: plan.sha,
      deployment,
      liveVersion: first.plan.version,
      setup: testSetup({ env: { KEY } }),
      plan: { ...saved, changes: [] },
    })
    await release(again, 'start_container')
    // The stopped container is started again. A "docker run" among the lines would mean that a
    // second one was made.
    expect(again.lines.join('\n')).not.toContain('docker run')
    expect(await visit()).toBe(`200 2 ${KEY}`)

    // The same version once more: whoever releases next must know which of the two is live.
    const other = testSetup({ env: { KEY: 'other' }, smokePaths: ['/missing'] })
    const liveVersion = plan.version
    // Both containers have the same version and differ in KEY alone, so the version's name can't
    // tell which of them is live.
    const twin = releaseStep({ ...given(), sha: plan.sha, setup: other, mode: 'redeploy', liveVersion })
    await expect(release(twin)).rejects.toThrow('GET /missing answered 404')
    expect(await visit()).toBe('200 2 other')
    await putBack(twin)
    expect(await visit()).toBe(`200 2 ${KEY}`)
    const third = version(server(3), { liveVersion })
    // This step alone doesn't move visitors, but it does record the container to go back to: the
    // one that answers, not the twin that failed.
    await DOCKER_STEPS.start_container!(third)
    expect(third.plan.previous?.container).toBe(plan.container)
    expect(await visit()).toBe(`200 2 ${KEY}`)
  })

  test('with fixed ports, the version that was stopped for a killed release answers again', async () => {
    // Both versions need the same host port, so the live one has to stop before the next can
    // start.
    const setup = testSetup({ env: { KEY }, ports: [{ host: await freePort(), container: 3000 }] })
    const first = version(server(1), { setup })
    await release(first)
    const second = version(server(2), { setup, liveVersion: first.plan.version })
    // On a full disk, neither of them would start again.
    const full = `case "$1" in create|run|start) echo 'write /data/link: no space left on device' >&2; exit 1;; esac`
    const makeRoom = beforeDocker(engine, full)
    await expect(release(second)).rejects.toThrow('testhost ran out of disk space.')
    expect(await visit()).toBe(`200 1 ${KEY}`)
    makeRoom()

    const { add } = second
    // Throwing as the command is logged imitates a process killed at the worst moment: the old
    // version has stopped and the new one hasn't started.
    second.add = (text, level) => {
      if (text.includes(' docker run ')) throw new Error('killed')
      add(text, level)
    }
    await expect(release(second)).rejects.toThrow('killed')
    // The proxy still answers, but nothing listens behind it.
    expect(await visit()).toMatch(/^502 /)
    await putBack(second)
    // A container that was just started needs a moment before its server listens, so the address
    // is asked repeatedly.
    await expect.poll(visit).toBe(`200 1 ${KEY}`)

    second.add = add
    await release(second)
    await release(wayBack(first, second))
    expect(await visit()).toBe(`200 1 ${KEY}`)
  })

  test('of two releases at once, the newer one wins, and what answers works', async () => {
    const first = version(server(1))
    await release(first)
    const liveVersion = first.plan.version
    const older = version(server('older'), { liveVersion })
    const newer = version(server('newer'), { liveVersion })
    // Waits for both even if one fails, so that no release is still at work when the undo begins.
    const ends = await Promise.allSettled([release(older), release(newer)])
    const failed = [older, newer].filter((_, at) => ends[at]?.status === 'rejected')
    // Undoing the older release must not take the address away from the newer one.
    for (const step of failed) await undoChanges(step)
    expect(ends[1]?.status).toBe('fulfilled')
    expect(await visit()).toBe(`200 newer ${KEY}`)
  })

  test('a version that nobody reaches in its container is told from one that doesn’t answer', async () => {
    const told = async (listens: string) => {
      const step = version(`${ENDS}require('http').createServer().listen(${listens})\n`)
      await runSingle(step, await freePort())
      // Until the app listens, the message ends in "container." without a cause, so it is asked
      // for again until it names one.
      const message = async () => (await whySilent(step, 1)).message
      await expect.poll(message).not.toMatch(/container\.$/)
      return message()
    }
    // Loopback inside the container can't be reached through a published port, although the port
    // number is right.
    expect(await told(`3000, '127.0.0.1'`)).toContain('The app listens on 127.0.0.1:3000 inside')
    expect(await told('4000')).toContain('on port 3000 inside the new container: the app listens on 4000.')
  })

  test('neither another product’s address is taken, nor the one that production had before', async () => {
    const first = version(server(1))
    await release(first)
    const moved = version(server(2), { setup: testSetup({ hostname: 'new.example.com' }) })
    // Stops short of the switch: the new hostname mustn't disturb the version at the old one,
    // neither now nor after the undo.
    await DOCKER_STEPS.start_container!(moved)
    expect(await visit()).toBe(`200 1 ${KEY}`)
    await undoChanges(moved)
    expect([first, moved].map(stateOf)).toEqual(['running', 'exited'])

    const sha = first.plan.sha
    // Same commit and host, but another project id, so the address counts as somebody else's.
    const other = releaseStep({
      ...given(),
      sha,
      project: { ...first.project, id: `other-${first.project.id}` },
      setup: testSetup(),
    })
    await expect(release(other)).rejects.toThrow('is the address of another product')
    await undoChanges(other)
    expect(await visit()).toBe(`200 1 ${KEY}`)
    expect(stateOf(other)).toBe('exited')
  })
})
