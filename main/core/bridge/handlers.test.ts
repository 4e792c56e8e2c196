/*
 * Drives the handlers through a fake shell instead of real windows: requests and messages enter by
 * `ask` and `tell`, and what is pushed is read from each window's `pushed` list. Every test sets
 * its own shell first, since `handle`, `listen` and `push` look up the current one when they are
 * called.
 */
import { expect, test, vi } from 'vitest'
import { fakeShell } from '../for-tests/fake-shell'
import { fail } from '../result'
import { setShell } from '../shell'
import { CommentsChannels } from './comments'
import { handle, listen, push, pushTo } from './handlers'
import { MetricsChannels } from './metrics'
import { NotificationsChannels } from './notifications'
import { VaultChannels } from './vault'
import { WorkspaceChannels } from './workspace'

test('a request is answered by its area, and one that throws fails alone', async () => {
  const shell = fakeShell('/nowhere')
  setShell(shell)
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  handle(VaultChannels.remove, (from, id) => fail('not_found', `${id} for window ${from.id}`))
  handle(VaultChannels.list, () => {
    throw new Error('The vault is upside down.')
  })
  const heard: unknown[] = []
  listen(MetricsChannels.activity, (_from, ...args) => {
    heard.push(args)
    throw new Error('No more.')
  })

  expect(await shell.ask('vault:remove', 'sec_1')).toEqual(fail('not_found', 'sec_1 for window 1'))
  await expect(shell.ask('vault:list')).rejects.toThrow('upside down')
  // `listen` swallows the error after logging it, so nothing is thrown here. The listener has
  // already run when `tell` returns, because `withLog` awaits nothing before calling it.
  shell.tell('metrics:activity', 'prj_1', 3, 60, null)
  expect(heard).toEqual([['prj_1', 3, 60, null]])
  expect(logged).toHaveBeenCalledWith('[plovin] vault:list failed:', expect.any(Error))
})

test('a push reaches every window, or the one it belongs to', () => {
  const shell = fakeShell('/nowhere')
  setShell(shell)
  const first = shell.windows.create()
  const second = shell.windows.create()
  push(CommentsChannels.event, 'art_1')
  pushTo(second, NotificationsChannels.openConversation, { conversationId: 'cnv_1' })
  push(WorkspaceChannels.accessLost)
  expect(first.pushed).toEqual([
    ['comments:event', 'art_1'],
    ['workspace:access-lost', undefined],
  ])
  // Index 0 holds the broadcast comment event, so the message for this window alone comes second.
  expect(second.pushed[1]).toEqual(['notifications:open-conversation', { conversationId: 'cnv_1' }])
})
