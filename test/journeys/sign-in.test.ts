/*
 * Takes one account through sign-up, a change of account before a workspace exists, a restart and
 * a sign-out, in a single test whose steps build on each other. Both starts share one world, so
 * the second finds the session that the first left behind and shows the projects without a form.
 * Between the two, the data folder is searched for the password in clear text, which needs the
 * application to have quit.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openWorld, PASSWORD, skipWelcome, startApplication } from './application'
import { picture } from './picture'

/** All files below the folder that contain the text, among them those that the browser writes for itself. */
const filesWith = (text: string, folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name))
    .filter(file => readFileSync(file).includes(text))

test('a new user signs in, names a workspace and arrives on the projects, also after a restart', async () => {
  const world = await openWorld()
  const first = await startApplication({ world })
  const { page } = first
  await page.getByRole('heading', { name: 'Create your account' }).waitFor()
  await page.getByLabel('Email').fill('inse@halden.example')
  await page.getByLabel('Password', { exact: true }).fill(PASSWORD)
  await page.keyboard.press('Enter')

  // She has mistyped her address. Until there is a workspace, she can begin anew.
  await page.getByRole('button', { name: 'Switch account' }).click()
  await page.getByRole('heading', { name: 'Create your account' }).waitFor()
  await page.getByLabel('Email').fill('ines@halden.example')
  await page.getByLabel('Password', { exact: true }).fill(PASSWORD)
  await page.keyboard.press('Enter')

  await page.getByLabel('Workspace name').fill('Halden Works')
  await page.keyboard.press('Enter')
  await skipWelcome(page)
  await page.getByRole('heading', { name: 'Projects', exact: true }).waitFor()
  await page.getByRole('button', { name: 'Account: ines' }).waitFor()
  expect(page.url()).toMatch(/#\/projects$/)

  expect(await first.quit()).toBe(0)
  // An empty list means that no file below the data folder holds the password as plain bytes. A
  // match would name the file in the failure.
  expect(filesWith(PASSWORD, join(world.folder, 'data'))).toEqual([])

  const second = await startApplication({ world })
  await second.page.getByRole('heading', { name: 'Projects', exact: true }).waitFor()

  await second.page.getByRole('button', { name: /^Account/ }).click()
  await second.page.getByRole('menuitem', { name: 'Sign out' }).click()
  await second.page.getByRole('heading', { name: 'Sign in' }).waitFor()

  // The pattern takes every button that begins with “Continue”, so the exact list also proves that
  // no other such way to sign in is offered.
  expect(await second.page.getByRole('button', { name: /^Continue/ }).allTextContents()).toEqual([
    'Continue with passkey',
  ])
  await picture(second.page, 'sign-in')
  expect(await second.quit()).toBe(0)
  expect(second.log().filter(event => event.level === 'error')).toEqual([])
})
