// Serves the double's repositories to a git that believes it talks to https://github.com. That git is the real one: its
// settings only name a proxy, which leads here, and a certificate to trust. Git's own program answers it, so it hears
// the real messages. What GitHub adds is played: who may come in, and which pushes are refused (`push-rules.ts`).

import { spawn } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { makeCertificate } from '../certificate'
import { GIT_SETTINGS } from '../git-settings'
import { recordCall } from '../log'
import { refusePush } from './push-rules'
import { GIT_ENV } from './repository'
import type { GitHubState } from './state'

const HOST = 'github.com'

export interface GitHost {
  /** For whatever runs git. */
  env: Record<string, string>
  close(): Promise<void>
}

export async function startGitHost(state: GitHubState): Promise<GitHost> {
  const certificate = makeCertificate(HOST)
  const secureServer = createSecureServer(certificate, (request, response) => {
    answer(state, request, response).catch(error => response.destroy(error))
  })

  // Git asks the proxy for a connection to github.com, and gets one to the server above. Others get none.
  const sockets = new Set<Duplex>()
  const proxy = createServer((_, response) => response.writeHead(403).end())
  proxy.on('connect', (request, socket) => {
    if (request.url !== `${HOST}:443`) {
      recordCall(state.log, { double: 'github-git', call: `CONNECT ${request.url}`, unknown: true })
      return socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
    }
    sockets.add(socket)
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n')
    secureServer.emit('connection', socket)
  })
  await new Promise<void>(resolve => proxy.listen(0, '127.0.0.1', resolve))

  const certificateFile = join(state.folder, 'github.pem')
  const settingsFile = join(state.folder, 'gitconfig')
  const { port } = proxy.address() as AddressInfo
  writeFileSync(certificateFile, certificate.cert)
  writeFileSync(
    settingsFile,
    `[include]\n\tpath = ${JSON.stringify(GIT_SETTINGS)}\n[http "https://${HOST}/"]\n\tproxy = http://127.0.0.1:${port}\n`,
  )
  return {
    env: { GIT_CONFIG_GLOBAL: settingsFile, GIT_SSL_CAINFO: certificateFile },
    close: () =>
      new Promise(resolve => {
        proxy.close(() => resolve())
        proxy.closeAllConnections()
        for (const socket of sockets) socket.destroy()
      }),
  }
}

async function answer(state: GitHubState, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { method = '', url = '', headers } = request
  const token = tokenOf(headers.authorization)
  const call = `${method} ${url}`
  recordCall(state.log, { double: 'github-git', call, token })
  const planned = state.plans.take(call)
  if (planned === 'hang') return
  if (typeof planned === 'object') {
    response.writeHead(planned.status ?? 200, planned.headers)
    response.end(String(planned.body ?? ''))
    return
  }

  const [, owner = '', name = '', rest = ''] = /^\/([^/]+)\/([^/]+?)(?:\.git)?(\/.*)$/.exec(url) ?? []
  const repository = state.find(decodeURIComponent(owner), decodeURIComponent(name))
  const moved = state.moved.get(`${owner}/${name}`.toLowerCase())
  // Whoever has no token is asked for one, but for what is public.
  const isPublic = repository && !repository.private
  if (!state.accepts(token) && (token || !isPublic)) {
    response.writeHead(401, { 'www-authenticate': 'Basic realm="GitHub"' }).end()
  } else if (repository) {
    const push = rest === '/git-receive-pack' ? await buffer(request) : null
    const refusal = push && (await refusePush(repository, state.scopesOf(token), push))
    if (refusal) response.setHeader('content-type', 'application/x-git-receive-pack-result').end(refusal)
    else serve(request, response, { folder: repository.path, rest, push, breaksOff: planned === 'break' })
  } else if (moved) {
    response.writeHead(301, { location: `https://${HOST}/${moved.fullName}.git${rest}` }).end()
  } else {
    response.writeHead(404).end('Not Found')
  }
}

/** Git sends it as a password. */
const tokenOf = (authorization = '') =>
  Buffer.from(authorization.replace(/^basic /i, ''), 'base64')
    .toString()
    .split(':')[1]

interface GitRequest {
  /** The repository's. */
  folder: string
  /** What follows the repository's name in the address. */
  rest: string
  /** The request's body, where it was read already; null: git's own program reads it. */
  push: Buffer | null
  /** The connection ends in the middle of the answer. */
  breaksOff: boolean
}

/** Has git's own program answer. */
function serve(
  request: IncomingMessage,
  response: ServerResponse,
  { folder, rest, push, breaksOff }: GitRequest,
): void {
  const [route = '', query = ''] = rest.split('?')
  const { headers } = request
  const git = spawn('git', ['http-backend'], {
    env: {
      ...GIT_ENV,
      GIT_PROJECT_ROOT: folder,
      GIT_HTTP_EXPORT_ALL: '1',
      REMOTE_USER: 'ana',
      PATH_INFO: route,
      QUERY_STRING: query,
      REQUEST_METHOD: request.method,
      CONTENT_TYPE: headers['content-type'],
      CONTENT_LENGTH: headers['content-length'],
      HTTP_CONTENT_ENCODING: headers['content-encoding'],
      GIT_PROTOCOL: headers['git-protocol'] as string | undefined,
    },
    stdio: ['pipe', 'pipe', 'ignore'],
  })
  // Git may end before it has read everything.
  git.stdin.on('error', () => {})
  if (push) git.stdin.end(push)
  else request.pipe(git.stdin)
  response.on('close', () => git.kill())

  // The program prints headers first, and one of them is the status.
  let head = Buffer.alloc(0)
  git.stdout.on('data', (piece: Buffer) => {
    if (response.headersSent) return response.write(piece)
    head = Buffer.concat([head, piece])
    const end = head.indexOf('\r\n\r\n')
    if (end < 0) return
    for (const line of head.subarray(0, end).toString().split('\r\n')) {
      const [, name = '', value = ''] = /^([^:]+): *(.*)$/.exec(line) ?? []
      if (name === 'Status') response.statusCode = Number.parseInt(value, 10)
      else response.setHeader(name, value)
    }
    const body = head.subarray(end + 4)
    if (breaksOff) response.write(body.subarray(0, body.length / 2), () => response.destroy())
    else response.write(body)
  })
  git.on('close', () => response.end())
}
