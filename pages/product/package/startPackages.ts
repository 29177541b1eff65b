import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { localIsoWithOffset } from '../../../contracts/values/stamps';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { makeClientRequestId, randomUuid } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { isUnsent } from '../../tasks/generation-v2/PendingImageRequest';
import { allRequests } from '../../tasks/generation-v2/planOrder';
import type { GenerationTask, RegenerateRequest } from '../../tasks/records/GenerationTask';
import { pageHistory, pageTasks } from '../../tasks/records/generationTaskStore';
import { type PictureState, pictureStates } from '../../tasks/records/pictureState';
import { createSharedUploads } from '../createSharedUploads';
import type { SkuImageApi } from '../sku/skuImageRequest';
import type { PackageOrder, PackageProductItem } from './PackageForm';
import { packageFolderBaseName } from './packageFiles';
import { readPackageJournals } from './packageJournals';
import { createPictureList, type PackagePicture } from './packagePictures';
import { packageRequest } from './packageRequests';
import { PACKAGE_FILE_NAMES } from './packageSteps';
import { countedTasks, isWithin, packageTask } from './packageTasks';

/** A picture that gets a new request. */
export interface NewPackageRequest extends PackagePicture {
  id: string;
}

/** The common part of both engines: where the files of a press go, and the records and requests of its pictures. */
export function startPackages(api: SkuImageApi, order: PackageOrder, asked: readonly PackagePicture[]) {
  const { businessMode, engine, outputRoot } = order;
  const isV2 = engine === 'image_gpt_2_5';
  const batchId = randomUuid();
  const time = surroundings.now();
  const createdAt = localIsoWithOffset(new Date(time));
  const idOf = ({ place, step, quantity }: PackagePicture) =>
    isV2
      ? [batchId, place, step, ...(quantity ? [quantity] : [])].join('-')
      : makeClientRequestId(`${businessMode}-package-${PACKAGE_FILE_NAMES[step]}`);
  const requests = asked.map((picture): NewPackageRequest => ({ ...picture, id: idOf(picture) }));

  const pictures = order.products.flatMap(createPictureList(order));
  const journal = readPackageJournals(businessMode);
  const earlier = pictureStates(
    pictures.map(({ key }) => key),
    allRequests(journal, pageHistory('product_package', businessMode)),
  );

  /**
   * What a package lacks goes to the rest of it, or to where nothing could be made. Pictures that exist are made anew in
   * another folder.
   */
  function earlierFolderName({ item, name }: PackagePicture): string | undefined {
    const keys = asked.filter((picture) => picture.item === item).map(({ key }) => key);
    const own = earlier
      .map((state, index) => ({ ...state, picture: pictures[index] }))
      .filter(({ picture }) => picture?.item === item);
    const isMade = ({ repeating }: PictureState) => repeating === 'made' || repeating === 'held';
    if (own.some((state) => isMade(state) && keys.includes(state.picture?.key ?? ''))) return undefined;
    const ofForm = own
      .sort((a, b) => Number(a.repeating === 'anew') - Number(b.repeating === 'anew'))
      .flatMap(({ task }) => task ?? []);
    // With other settings than now, such as after a new price.
    const neverSent = journal.filter(
      (entry) =>
        isUnsent(entry) &&
        entry.details?.packageProductId === item.id &&
        entry.details.packageProductName === name,
    );
    return [...ofForm, ...neverSent]
      .find((task) => isWithin(outputRoot, task))
      ?.details?.packageRootDir?.split(/[\\/]/)
      .at(-1);
  }

  /** With Vessa 3.5 the products share the time, on the other models each has a second of its own. */
  function folderName(picture: PackagePicture): string {
    const earlier = earlierFolderName(picture);
    if (earlier) return earlier;
    const { name, place } = picture;
    return isV2
      ? packageFolderBaseName(name, new Date(time), `_${batchId.slice(0, 8)}_${place}`)
      : packageFolderBaseName(name, new Date(time + (place - 1) * 1000));
  }

  const folders = new Map<PackageProductItem, Promise<string>>();
  async function makeFolder(picture: PackagePicture): Promise<string> {
    const { outputDir } = await orvanta.productPackagePrepareDirectory({
      parentDir: outputRoot,
      folderName: folderName(picture),
    });
    if (!outputDir) throw new UserRefusal('商品保存目录准备失败，尚未提交生成');
    return outputDir;
  }

  const upload = createSharedUploads(api);
  return {
    batchId,
    requests,
    isCurrent: makeScopeGuard(),
    folderName,
    /** The folder of the picture's product. */
    folderOf(picture: PackagePicture): Promise<string> {
      const folder = folders.get(picture.item) ?? makeFolder(picture);
      folders.set(picture.item, folder);
      return folder;
    },
    task(request: NewPackageRequest, folder: string): GenerationTask {
      const members = requests.filter(({ item }) => item === request.item);
      const keys = members.map(({ key }) => key);
      const others = pageTasks('product_package', businessMode).filter(
        ({ details }) => details?.packageRootDir === folder && !keys.includes(details.pictureKey ?? ''),
      );
      const memberIds = [...countedTasks(others), ...members].map(({ id }) => id);
      return packageTask(order, request, request.id, { batchId, createdAt, folder, memberIds });
    },
    /** Uploads the photos, each once. */
    async request(request: NewPackageRequest): Promise<RegenerateRequest> {
      const { referenceFiles } = order.sku_images;
      const references = request.step === 'sku_images' ? referenceFiles : [];
      const [product, ...urls] = await Promise.all([
        upload(request.item.file, 'product'),
        ...references.map((file) => upload(file, 'reference')),
      ]);
      return packageRequest(order, request, request.id, { product, references: urls });
    },
  };
}
