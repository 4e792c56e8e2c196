/*
 * Drives notices through a fake window and hand-made page reports, and collects what they emit in
 * one list, so that the last comparison checks order, ids and repeats together.
 */
import { expect, test, vi } from 'vitest'
import { createNotices } from './notices'
import type { ShellWindow } from './types'
import type { PageReport } from './window/page'

test('each notice hears its own events, and a page that cannot show it fails it', async () => {
  let report = (_: PageReport) => {}
  const evaluate = vi.fn<ShellWindow['evaluate']>()
  let window: Partial<ShellWindow> | null = { evaluate }
  const notices = createNotices({
    anyWindow: () => window as ShellWindow | null,
    onReport(run) {
      report = run
    },
  })
  const heard: string[] = []
  const show = (title: string) => {
    const notice = notices.create({ title, body: '' })
    notice.on('click', () => heard.push(`${title} clicked`))
    notice.on('close', () => heard.push(`${title} closed`))
    notice.on('failed', error => heard.push(`${title} failed: ${error}`))
    notice.show()
  }
  show('a')
  show('b "quoted"')
  // The second notice has the id 2, and its title travels as JSON, which escapes the quotes.
  expect(evaluate.mock.lastCall?.[0]).toBe('notify(2, ...["b \\"quoted\\"",{"body":"","silent":false}])')
  report({ notice: [2, 'click'] })
  report({ notice: [1, 'close'] })
  // The first close has removed the entry of id 1, so this one reaches nobody.
  report({ notice: [1, 'close'] })

  evaluate.mockRejectedValue(new Error('No answer.'))
  show('c')
  // `show` returns before the page's refusal arrives.
  await vi.waitFor(() => expect(heard).toHaveLength(3))
  window = null
  expect(notices.isSupported()).toBe(process.platform === 'darwin')
  expect(heard).toEqual(['b "quoted" clicked', 'a closed', 'c failed: No answer.'])
})
