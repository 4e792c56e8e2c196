// Which folders of a container have a product's data in them, and what the volumes are called that keep it.

import { posix } from 'node:path'
import { shortHash } from '../steps/names'

/** Made by installing and building: an earlier version's would hide those of the next one. */
const OF_THE_IMAGE = /\/(?:node_modules|vendor|\.?venv|\.next|\.nuxt)\/?$/

export const isStoredAt = (path: string): boolean => path.startsWith('/') && !OF_THE_IMAGE.test(path)

/** As Docker has it of a container. An image may say "/data/", and nothing can be mounted at one place twice. */
export const folderAt = (path: string): string => posix.resolve('/', path)

/** From a list with a line for each. */
export const storedIn = (listed: string): string[] => [
  ...new Set(listed.split('\n').filter(isStoredAt).map(folderAt)),
]

/** "data-1a2b3c4d5e6f" */
export const volumeKey = (projectId: string, path: string): string => {
  const words = path.replace(/[^A-Za-z\d]+/g, '-').replace(/^-|-$/g, '')
  return `${words || 'root'}-${shortHash([projectId, path])}`
}
