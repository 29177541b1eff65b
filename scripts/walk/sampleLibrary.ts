import { existsSync, readFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import sharp from 'sharp';
import { standardFolder } from '../../desktop/system/standardFolders';
import { importLocalAssets } from '../../host/assets/importLocalAssets';
import { localAssetRoot } from '../../host/assets/localAssetIndex';
import { evaluateIsolatedQaStartup } from '../../host/start/isolatedQaStartup';
import { readStartFlags } from '../../host/start/startFlags';
import { prepareUserDataFolder } from '../../host/start/userDataFolder';
import { projectRoot } from '../projectRoot.mjs';

export const showcase = (file: string): string => join(projectRoot, 'pages/public/showcase/v6', file);
export const servicePicture = (name: string): string => join(projectRoot, 'service/pictures', `${name}.webp`);

/** By asset type, then by the name that the library shows. */
const assets: Record<string, Record<string, string>> = {
  video_reference: { 运动套装短片: showcase('outfit.mp4') },
  image_scene: { 海岸场景: showcase('beach-tumbler.jpg'), 叶影场景: showcase('leaf.jpg') },
  image_model: {
    针织衫模特: showcase('model-oat-a.jpg'),
    大衣模特: showcase('model-neutral.jpg'),
    波点裙模特: servicePicture('poses/model-stand'),
  },
  image_white_bg: { 精华瓶白底: showcase('w-bottle.jpg'), 随行杯白底: showcase('w-tumbler.jpg') },
  image_product: {
    燕麦色针织衫: showcase('garment-oat.jpg'),
    墨绿针织衫: servicePicture('garment-knit'),
    驼色西装: servicePicture('garment-blazer'),
    陶瓷马克杯: showcase('mug.jpg'),
    蘑菇台灯: showcase('lamp.jpg'),
  },
};

/** Fills the asset library of a profile that has never had one, by the host's own import. */
export async function addSampleLibrary(userData: string): Promise<void> {
  if (existsSync(localAssetRoot({ userData }))) return;
  // Given bytes, the import needs neither a window nor the network.
  const host = { userData } as Parameters<typeof importLocalAssets>[0];
  for (const [type, paths] of Object.entries(assets)) {
    // Not every page takes WebP.
    const files = await Promise.all(
      Object.entries(paths).map(async ([name, path]) =>
        extname(path) === '.webp'
          ? { name: `${name}.jpg`, bytes: await sharp(path).jpeg({ quality: 90 }).toBuffer() }
          : { name: name + extname(path), bytes: readFileSync(path) },
      ),
    );
    const { errors } = await importLocalAssets(host, { type, files });
    if (errors.length > 0) throw new Error(`The sample library could not be filled: ${errors.join(', ')}`);
  }
}

/** The folder that a development start will choose in this environment. */
export function developmentUserData(): string {
  const { env: environment, platform } = process;
  const start = { packaged: false, environment, applicationData: standardFolder('applicationData') };
  return prepareUserDataFolder({
    ...start,
    flags: readStartFlags({ ...start, platform, applicationName: '' }),
    isolated: evaluateIsolatedQaStartup({ ...start, commandLine: [] }),
  });
}
