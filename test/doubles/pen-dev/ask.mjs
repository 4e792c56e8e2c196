// How the tests and the MCP server reach the running application: through a socket in the folder where it is installed.

import { request } from 'node:http'
import { join } from 'node:path'

const send = (folder, what, body) =>
  new Promise((resolve, reject) => {
    // Each request has a connection of its own: a kept one may be closed while the test is busy.
    const options = { socketPath: join(folder, 'app.sock'), path: `/${what}`, method: 'POST', agent: false }
    request(options, resolve).on('error', reject).end(JSON.stringify(body))
  })

/**
 * Has the application do one of the things that it has in `ANSWERS` (`app.mjs`). Rejects when it isn't running, and
 * with its own words when it refuses.
 * @param {string} folder
 * @param {string} what
 * @param {object} [body]
 * @returns {Promise<any>}
 */
export async function ask(folder, what, body = {}) {
  const response = await send(folder, what, body)
  let text = ''
  for await (const piece of response.setEncoding('utf8')) text += piece
  const answer = JSON.parse(text)
  if (response.statusCode !== 200) throw new Error(answer.message)
  return answer
}

/**
 * Begins a session. It lasts until this process ends, however it does. `onApplicationEnd` is called when the
 * application ends before.
 */
export async function beginSession(folder, onApplicationEnd) {
  const response = await send(folder, 'session', {})
  response.resume().once('close', onApplicationEnd)
}
