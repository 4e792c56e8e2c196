// What a container was given, as different versions of Docker and forms of compose files tell it.

import { expect, test } from 'vitest'
import { givenIn } from './given'

/**
 * The cases give this one list to container and image alike, so that "command" stays out of the
 * settings unless a case changes it.
 */
const CMD = ['node', 'server.js']
const NOTHING = { variables: [], hosts: [], mounts: [], settings: [] }

// In the first case the image leaves out what the container has as null or empty. Both read as
// [[], CMD, ''], so nothing differs.
test.each<[string, Parameters<typeof givenIn>[0], Parameters<typeof givenIn>[3], object]>([
  [
    'nothing, told of an image in few words',
    { User: '', WorkingDir: '', Cmd: CMD, Entrypoint: null, Env: ['MODE=a'] },
    { Cmd: CMD, Env: ['MODE=a'] },
    {},
  ],
  [
    'variables, some without a value or from the host',
    {
      Env: ['KEY=c2hvcA==', 'TWO=a\nb', 'EMPTY=', 'NULLED', 'HTTP_PROXY=http://proxy', 'no_proxy=localhost'],
    },
    {},
    { variables: ['KEY', 'TWO'] },
  ],
  ['a health check that is switched off', { Healthcheck: { Test: ['NONE'] } }, {}, {}],
  [
    'the same, of an image that has one',
    { Healthcheck: { Test: ['NONE'] } },
    { Healthcheck: { Test: ['CMD', 'true'] } },
    {},
  ],
  [
    'settings of its own',
    { User: '1000', Cmd: ['sh'], Healthcheck: { Test: ['CMD', 'true'] } },
    { Cmd: CMD },
    { settings: ['command', 'user', 'health check'] },
  ],
])('%s', (_, config, image, given) => {
  // Null stands for no hosts and no mounts, and must come out as empty lists.
  expect(givenIn(config, null, null, image)).toEqual({ ...NOTHING, ...given })
})
