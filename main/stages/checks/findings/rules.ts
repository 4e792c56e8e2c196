export * from '../../../../common/finding-rules'
