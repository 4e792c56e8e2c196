import { expect, test } from 'vitest'
import { startApplication } from './application'

test('the application starts, shows its page over the bridge, and quits without leaving anything behind', async () => {
  const application = await startApplication()
  await expect
    .poll(() => application.page.evaluate(() => window.plovin?.getAppInfo()))
    .toMatchObject({
      name: 'plovin-arbenza-test',
      platform: process.platform,
    })
  expect(await application.quit()).toBe(0)
  expect(application.log().filter(event => event.level === 'error')).toEqual([])
})
