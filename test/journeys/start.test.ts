/*
 * Checks the start, the bridge between page and application, and the handing over of a link, each
 * with an application of its own that has to quit with 0.
 */
import { expect, test } from 'vitest'
import { startApplication } from './application'

test('the application starts, shows its page over the bridge, and quits without leaving anything behind', async () => {
  const application = await startApplication()
  // The bridge may not be there at the first look: the optional call then gives undefined, and the
  // poll asks again.
  await expect
    .poll(() => application.page.evaluate(() => window.plovin?.getAppInfo()))
    .toMatchObject({
      name: 'plovin-arbenza-test',
      platform: process.platform,
    })
  expect(await application.quit()).toBe(0)
  expect(application.log().filter(event => event.level === 'error')).toEqual([])
})

test('a link reaches the window that is open, through the program that others start the application with', async () => {
  const application = await startApplication()
  await application.page.getByLabel('Email').waitFor()
  // The 0 belongs to the opening program; the text awaited next shows that the link arrived in the
  // running window.
  expect(await application.open('plovin-sdlc://invite?workspace=wks_1&email=ana@example.com')).toBe(0)
  await application.page.getByText('The workspace that you were invited to is on a team’s server').waitFor()
  expect(await application.quit()).toBe(0)
})
