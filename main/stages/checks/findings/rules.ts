export * from '../../../core/bridge/finding-rules'
