// For the tests of what the screens ask of this area: the handlers on a shell without a window, and the real services.

import type { Requests } from '../core/bridge/channels'
import type { Project } from '../session/records'
import { must, testServices } from '../session/testing'

export type Ask = <C extends keyof Requests>(
  channel: C,
  ...args: Parameters<Requests[C]>
) => Promise<Awaited<ReturnType<Requests[C]>>>

export async function testScreens(...register: (() => void)[]) {
  const services = await testServices()
  for (const each of register) each()
  const ask = ((channel, ...args) => services.shell.ask(channel, ...args)) as Ask
  /** What the windows were told. */
  const pushed = (channel: string) =>
    services.shell.windows
      .all()
      .flatMap(window => window.pushed)
      .filter(([name]) => name === channel)
      .map(([, value]) => value)
  return { ...services, ask, pushed }
}

export const shop = async (ask: Ask, name = 'Shop'): Promise<Project> =>
  must(
    await ask('pipeline:create-project', {
      name,
      premise: 'Sell things',
      source: { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: 'https://example.com/acme/shop' },
    }),
  )
