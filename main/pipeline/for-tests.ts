// For the tests of what the screens ask of this area: the handlers on a shell without a window, and the real services.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { Requests } from '../core/bridge/channels'
import { type FakeShell, fakeShell } from '../core/for-tests/fake-shell'
import { setShell } from '../core/shell'
import { must, testServices } from '../session/for-tests'
import type { Project, ProjectSource } from '../session/records'

export type Ask = <C extends keyof Requests>(
  channel: C,
  ...args: Parameters<Requests[C]>
) => Promise<Awaited<ReturnType<Requests[C]>>>

/** For what needs no service, or a strange one. */
export function testShell(...register: (() => void)[]) {
  const userData = mkdtempSync(join(tmpdir(), 'pipeline-'))
  onTestFinished(() => rmSync(userData, { recursive: true, force: true }))
  const shell = fakeShell(userData)
  setShell(shell)
  for (const each of register) each()
  return { userData, ask: asker(shell) }
}

const asker = (shell: FakeShell) => ((channel, ...args) => shell.ask(channel, ...args)) as Ask

export async function testScreens(...register: (() => void)[]) {
  const services = await testServices()
  for (const each of register) each()
  /** What the windows were told. */
  const pushed = (channel: string) =>
    services.shell.windows
      .all()
      .flatMap(window => window.pushed)
      .filter(([name]) => name === channel)
      .map(([, value]) => value)
  return { ...services, ask: asker(services.shell), pushed }
}

export const shop = async (ask: Ask, name = 'Shop', mode: ProjectSource = 'create'): Promise<Project> =>
  must(
    await ask('pipeline:create-project', {
      name,
      premise: 'Sell things',
      source: { mode, repositoryName: 'acme/shop', repositoryUrl: 'https://example.com/acme/shop' },
    }),
  )
