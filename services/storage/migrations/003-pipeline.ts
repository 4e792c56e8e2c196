import type { Migration } from '../migrate'

export const pipeline: Migration = {
  number: 3,
  name: 'pipeline',
  async up(_tx) {},
}
