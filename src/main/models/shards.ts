/** A large model comes in several files, "<stem>-00001-of-00003.gguf" and so on. The first one stands for all of them. */
import { existsSync, readdirSync, type Dirent } from 'node:fs'
import { basename, dirname, join } from 'node:path'

interface ShardName {
  stem: string
  index: number
  /** As written, with its leading zeros. */
  count: string
}

export function parseShardName(fileName: string): ShardName | undefined {
  const parts = /^(.*)-(\d{5})-of-(\d{5})\.gguf$/.exec(fileName)
  return parts ? { stem: parts[1]!, index: Number(parts[2]), count: parts[3]! } : undefined
}

export function shardName({ stem, count }: ShardName, index: number): string {
  return `${stem}-${String(index).padStart(5, '0')}-of-${count}.gguf`
}

/** All files of the model that this one belongs to, itself included. */
export function shardsOnDisk(path: string): string[] {
  const shard = parseShardName(basename(path))
  if (!shard) return [path]
  const folder = dirname(path)
  const siblings = readdirSync(folder).filter((name) => {
    const other = parseShardName(name)
    return other?.stem === shard.stem && other.count === shard.count
  })
  return siblings.sort().map((name) => join(folder, name))
}

/** No model of its own: llama-server loads it with the first, and refuses it by itself. */
export function isLaterShard({ name, parentPath }: Dirent): boolean {
  const shard = parseShardName(name)
  return shard !== undefined && shard.index > 1 && existsSync(join(parentPath, shardName(shard, 1)))
}
