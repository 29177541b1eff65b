const pictures = {
  'stack-tumbler': '一键复刻爆款 · 1-1',
  'w-bottle': '陶土精华瓶_白底图-1',
  'shelf-tumbler': '精华瓶_窗光场景.png',
  'w-mug': '图片生成-1',
  mug: '墨绿马克杯_晨光.jpg',
  leaf: '头戴耳机_白底图-1',
  'ring-tumbler': '护手霜套装.jpg',
  lamp: '蘑菇台灯_夜景.jpg',
};

/** In a plain browser there is no host; this one has a library of a few pictures. */
export function installFakeHost(): void {
  if (globalThis.orvanta) return;
  const items = Object.entries(pictures).map(([id, name]) => ({
    id,
    name,
    kind: 'image',
    mimeType: 'image/jpeg',
    thumbnailUrl: `/showcase/v6/${id}.jpg`,
  }));
  Object.assign(globalThis, {
    orvanta: {
      listLocalAssets: async () => ({ ok: true, items, total: items.length, root: '' }),
      readLocalAssetFile: async (id: string) => {
        // biome-ignore lint/style/noRestrictedGlobals: a file of this development page
        const reply = await fetch(`/showcase/v6/${id}.jpg`);
        const name = items.find((item) => item.id === id)?.name;
        return {
          ok: true,
          id,
          name,
          mimeType: 'image/jpeg',
          bytes: new Uint8Array(await reply.arrayBuffer()),
        };
      },
      selectDirectory: async () => 'D:\\Orvanta\\国内电商\\图片生成',
      getDefaultOutputRoot: async () => 'D:\\Orvanta',
    },
  });
}
