// Obsidian with the plugin that serves a vault to other programs: over https, with a certificate that the plugin has
// signed itself. It has the plugin's MCP server, with a few notes that can really be listed, read, searched, written
// and deleted. The plugin's other interfaces are missing, but for the page that tells its version, and so are tags,
// headings and queries: the tools for them answer that there is nothing.
//
//   const obsidian = await startObsidian()
//   onTestFinished(() => obsidian.close())
//   obsidianConnector(obsidian.addresses)
//
// The whole application looks for it at port 27124 alone, so only one test at a time can have it there.

import { createServer as createPlainServer } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { getRequestListener } from '@hono/node-server'
import { Hono } from 'hono'
import { makeCertificate } from '../certificate'
import { answerTools, type Tools } from '../hosted-mcp/tools'
import { closeServer } from '../listen'

/** All fields may be read and changed at any time. */
export interface ObsidianDouble {
  /** One of them answers, the other one refuses connections. */
  addresses: { secure: string; plain: string }
  key: string
  /** The plugin's. */
  version: string
  /** The texts of all notes, by their paths in the vault. */
  notes: Record<string, string>
  /** All requests in order: "GET / key" when a key was sent along, "GET /" when not. */
  calls: string[]
  /** Every attempt to write a note fails. */
  readOnly: boolean
  /** The plugin makes a new authority for its certificate, as it does in another vault. */
  renewAuthority(): void
  close(): Promise<void>
}

const HOST = '127.0.0.1'

/** Nobody listens there. */
const CLOSED_PORT = 1

const newAuthority = () => makeCertificate('Obsidian Local REST API')

/** `plain`: the user has switched https off. Port 0 stands for any that is free. */
export async function startObsidian({ port = 0, plain = false } = {}): Promise<ObsidianDouble> {
  let authority = newAuthority()
  const app = new Hono()
  const listener = getRequestListener(app.fetch)
  const server = plain
    ? createPlainServer(listener)
    : createServer(makeCertificate(HOST, authority), listener)
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, HOST, resolve))
  const open = `${HOST}:${(server.address() as AddressInfo).port}`
  const closed = `${HOST}:${CLOSED_PORT}`

  const double: ObsidianDouble = {
    addresses: { secure: `https://${plain ? closed : open}`, plain: `http://${plain ? open : closed}` },
    key: 'a-key-that-the-plugin-has-made',
    version: '4.0.2',
    notes: { 'Ideas.md': 'A shop for tea.', 'Trips/Kyoto.md': 'See the garden.' },
    calls: [],
    readOnly: false,
    renewAuthority() {
      authority = newAuthority()
      if ('setSecureContext' in server) server.setSecureContext(makeCertificate(HOST, authority))
      server.closeAllConnections()
    },
    close: () => closeServer(server),
  }

  const hasKey = (request: Request) => request.headers.get('authorization') === `Bearer ${double.key}`
  app.use(async (c, next) => {
    const key = c.req.header('authorization') ? ' key' : ''
    double.calls.push(`${c.req.method} ${c.req.path}${key}`)
    await next()
  })
  app.get('/', c =>
    c.json({
      status: 'OK',
      service: 'Obsidian Local REST API',
      authenticated: hasKey(c.req.raw),
      versions: { obsidian: '1.9.14', self: double.version },
    }),
  )
  app.get('/obsidian-local-rest-api.crt', c => c.text(authority.cert))
  app.post('/mcp/', async c => {
    if (!hasKey(c.req.raw)) return c.json({ message: 'Authorization required' }, 401)
    return answerTools(c.req.raw, await c.req.json(), { tools: vaultTools(double), pageSize: 50 })
  })
  app.all('/mcp/', c => c.body(null, 405))
  return double
}

function vaultTools(double: ObsidianDouble): Tools {
  const { notes } = double
  const paths = () => Object.keys(notes)
  return {
    /** Notes and folders at the top of the vault: "Ideas.md", "Trips/". */
    vault_list: () => ({ files: [...new Set(paths().map(path => path.replace(/(\/).*/, '$1')))] }),
    vault_read: ({ path }) => notes[String(path)] ?? fail(`${path} doesn’t exist`),
    vault_get_document_map: () => ({ headings: [] }),
    search_simple: ({ query }) => paths().filter(path => notes[path]!.includes(String(query))),
    search_query: () => [],
    tag_list: () => [],
    active_file_get_path: () => paths()[0],
    vault_write({ path, content }) {
      if (double.readOnly) fail('EROFS: read-only file system')
      notes[String(path)] = String(content)
    },
    vault_delete: ({ path }) => void delete notes[String(path)],
  }
}

function fail(message: string): never {
  throw new Error(message)
}
