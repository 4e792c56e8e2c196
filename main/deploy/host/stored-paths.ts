// Which folders of a container have a product's data in them, and what the volumes are called that keep it.

import { posix } from 'node:path'
import { shortHash } from '../steps/names'

/** Folders that installing and building make. Kept from an earlier version, they would hide those of the next one. */
const OF_THE_IMAGE = /\/(?:node_modules|vendor|\.?venv|\.next|\.nuxt)\/?$/

/** Whether the folder may have a product's data in it. */
export const isStoredAt = (path: string): boolean => path.startsWith('/') && !OF_THE_IMAGE.test(path)

/** The path as Docker writes it of a container: an image may say "/data/", and nothing can be mounted twice at one place. */
export const folderAt = (path: string): string => posix.resolve('/', path)

/** The folders with data, out of a text that has a line for each path. */
export const storedIn = (paths: string): string[] => [
  ...new Set(paths.split('\n').filter(isStoredAt).map(folderAt)),
]

/** The name of the volume for a folder: "data-1a2b3c4d5e6f" */
export const volumeKey = (projectId: string, path: string): string => {
  const words = path.replace(/[^A-Za-z\d]+/g, '-').replace(/^-|-$/g, '')
  return `${words || 'root'}-${shortHash([projectId, path])}`
}
