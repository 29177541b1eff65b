import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { localIsoWithOffset } from '../../../contracts/values/stamps';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { makeClientRequestId, randomUuid } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { isUnsent } from '../../tasks/generation-v2/PendingImageRequest';
import { nothingAsked, notUnderWay, picturesFor } from '../../tasks/generation-v2/planOrder';
import type { GenerationTask, RegenerateRequest } from '../../tasks/records/GenerationTask';
import { pageHistory, pageTasks } from '../../tasks/records/generationTaskStore';
import { createSharedUploads } from '../createSharedUploads';
import type { SkuImageApi } from '../sku/skuImageRequest';
import type { PackageOrder, PackageProductItem } from './PackageForm';
import { packageFolderBaseName } from './packageFiles';
import { readPackageJournals } from './packageJournals';
import type { PackagePicture, PackagePlan } from './packagePictures';
import { packageRequest } from './packageRequests';
import { PACKAGE_FILE_NAMES, PACKAGE_UNDER_WAY } from './packageSteps';
import { countedTasks, packageTask } from './packageTasks';

/** A picture that gets a new request. */
export interface NewPackageRequest extends PackagePicture {
  id: string;
}

/**
 * The common part of both engines: which pictures a press asks for, where their files go, and their records and
 * requests. Throws when everything is being made.
 */
export function startPackages(api: SkuImageApi, order: PackageOrder, { pictures, plan }: PackagePlan) {
  const { businessMode, engine, outputRoot } = order;
  const isV2 = engine === 'image_gpt_2_5';
  const keys = pictures.map(({ key }) => key);
  const journal = readPackageJournals(businessMode);
  const history = pageHistory('product_package', businessMode);
  const asked = notUnderWay(plan.asked, journal, history);
  if (asked.length === 0)
    throw new UserRefusal(nothingAsked(plan.asked, journal, history, PACKAGE_UNDER_WAY), {
      reason: 'repeated',
    });

  const batchId = randomUuid();
  const time = surroundings.now();
  const createdAt = localIsoWithOffset(new Date(time));
  const prepared = journal.filter(isUnsent).map(({ details }) => details?.pictureKey);
  const idOf = ({ place, step, quantity }: PackagePicture) =>
    isV2
      ? [batchId, place, step, ...(quantity ? [quantity] : [])].join('-')
      : makeClientRequestId(`${businessMode}-package-${PACKAGE_FILE_NAMES[step]}`);
  const missing = asked.filter((key) => !prepared.includes(key));
  const requests = picturesFor(missing, pictures, keys).map(
    (picture): NewPackageRequest => ({ ...picture, id: idOf(picture) }),
  );

  /** What a package lacks goes to the rest of it, or to where nothing could be made. */
  function earlierFolderName(item: PackageProductItem): string | undefined {
    const folders = plan.pictures
      .filter((_, index) => pictures[index]?.item === item)
      .sort((a, b) => Number(a.repeating === 'anew') - Number(b.repeating === 'anew'))
      .map(({ task }) => task?.details?.packageRootDir?.split(/[\\/]/) ?? []);
    const root = outputRoot.split(/[\\/]/).filter(Boolean).join();
    const inRoot = folders.find((parts) => parts.slice(0, -1).filter(Boolean).join() === root);
    return plan.isAnew ? undefined : inRoot?.at(-1);
  }

  /** With Vessa 3.5 the products share the time, on the other models each has a second of its own. */
  function folderName({ item, name, place }: PackagePicture): string {
    const earlier = earlierFolderName(item);
    if (earlier) return earlier;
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
    asked,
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
