// Another program on this computer works with the application, by what its user has copied from the settings.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { openWorld, signIn, startApplication } from './application'
import { picture } from './picture'

/** In tests the application has no MCP server otherwise. */
const env = { PLOVIN_MCP_SERVER: '1' }

/** What one client's user copies from the page: how the client reaches the application. */
const readClientSettings = async (page: Page, label: string) =>
  JSON.parse(await page.getByRole('region', { name: label }).locator('pre').innerText()).mcpServers[
    'plovin-sdlc'
  ]

/**
 * The client stays open until the test is over and is closed then, whether the test passes or
 * fails. That is what lets one connection be used again after the application behind it has ended
 * and started anew.
 */
async function connect(name: string, transport: Transport): Promise<Client> {
  const client = new Client({ name, version: '1' })
  await client.connect(transport)
  onTestFinished(() => client.close())
  return client
}

/**
 * Takes the text of the first content block only, and throws when the answer has none. A caller
 * therefore gets either a text to compare or a failed test.
 */
const whoami = async (client: Client) => {
  const { content } = await client.callTool({ name: 'whoami' })
  return (content as { text: string }[])[0]!.text
}

test('a program that was connected once finds the application again after each start', async () => {
  const world = await openWorld()
  const first = await startApplication({ world, env })
  const { page } = first
  await signIn(page, 'ines@halden.example', 'Halden Works')
  await page.getByRole('heading', { name: 'No projects yet' }).waitFor()

  await page.getByRole('link', { name: 'Settings' }).click()
  await page.getByRole('link', { name: 'MCP server' }).click()
  await picture(page, 'mcp-server-off')
  await page.getByRole('switch', { name: 'Listen on this computer' }).click()
  await page.getByText(/^Listening at/).waitFor()

  const { url, headers } = await readClientSettings(page, 'Cursor (mcp.json)')
  // The address and headers are read from the page once, but each call here makes a new client and
  // a new transport with them. When it is called again after a restart, it shows that what the
  // user copied still holds.
  const connectOverHttp = () =>
    connect('cursor', new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }))
  expect(await whoami(await connectOverHttp())).toContain('Halden Works')

  // This one client is connected once and used again in each round below, so its connection has to
  // outlive the application that it was made with.
  const bridge = await connect(
    'other',
    new StdioClientTransport(await readClientSettings(page, 'Stdio bridge')),
  )
  expect(await whoami(bridge)).toContain('Halden Works')
  await page.getByText('whoami · plovin-mcp-bridge').waitFor()
  await picture(page, 'mcp-server')
  await page.getByText('whoami · plovin-mcp-bridge').scrollIntoViewIfNeeded()
  await picture(page, 'mcp-server-end')

  // The file is there while the application listens, and has to be gone after an orderly quit.
  const endpoint = join(first.folder, 'data', 'mcp-endpoint.json')
  expect(existsSync(endpoint)).toBe(true)
  expect(await first.quit()).toBe(0)
  expect(existsSync(endpoint)).toBe(false)

  // The killed application comes first, so that the second round starts from what a process leaves
  // behind that couldn't tidy up. Neither round signs in or turns the switch on again: both have
  // to be remembered in the world's folder.
  for (const end of ['kill', 'quit'] as const) {
    const application = await startApplication({ world, env })
    await application.page.getByRole('heading', { name: 'No projects yet' }).waitFor()

    // While nothing listens, fetch rejects. That counts as false here, so that the poll asks again
    // instead of failing.
    const isListening = () =>
      fetch(url, { method: 'OPTIONS' }).then(
        ({ ok }) => ok,
        () => false,
      )
    await expect.poll(isListening).toBe(true)

    expect(await whoami(bridge)).toContain('Halden Works')
    expect(await whoami(await connectOverHttp())).toContain('Halden Works')
    // Cuts off the scheme, so that the bare token is looked for, whatever stands before it in the
    // output.
    expect(application.output()).not.toContain(headers.Authorization.slice('Bearer '.length))

    await application[end]()
  }
})
