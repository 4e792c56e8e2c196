import type { Result } from '../../../main/core/result'

/** In the place of a request that needn't be made. */
export const resolved = async <T>(data: T): Promise<Result<T>> => ({ ok: true, data })
