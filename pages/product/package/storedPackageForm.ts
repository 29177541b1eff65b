import type { BusinessMode } from '../../../contracts/values/businessMode';
import { asArray } from '../../../contracts/values/records';
import { pressesWith } from '../../forms/batch/lastPress';
import { fileAddress, storedFile } from '../../tasks/records/requestKey';
import type { Message } from '../../ui/Tone';
import {
  emptyPackageForm,
  type PackageEngine,
  type PackageForm,
  type PackageProductItem,
  withEngine,
} from './PackageForm';
import { createPictureList } from './packagePictures';
import { PACKAGE_STEP_ORDER } from './packageSteps';

/** A form as it is stored at a press: each value by itself, the names of the products, and no content of files. */
export type StoredPackageForm = Readonly<Record<string, unknown>>;

type ProductName = readonly [photo: string, name: string];

const referencesOf = (stored: StoredPackageForm) => stored['sku_images.referenceFiles'] as File[];

export const storedPackageForm = (form: PackageForm): StoredPackageForm => ({
  engine: form.engine,
  names: form.products.map(({ file, name }): ProductName => [fileAddress(file), name]),
  ...Object.fromEntries(
    PACKAGE_STEP_ORDER.flatMap((step) =>
      Object.entries(form[step]).map(([field, value]) => [`${step}.${field}`, value]),
    ),
  ),
  'sku_images.referenceFiles': form.sku_images.referenceFiles.map(storedFile),
});

/** The settings of a new form. Names belong to the photos, and files can't be restored. */
const { names: _, 'sku_images.referenceFiles': __, ...first } = storedPackageForm(emptyPackageForm);
export const firstPackageSettings = first;

/** Those that say which pictures are made of a product. */
export const packageParts = [
  ...PACKAGE_STEP_ORDER.map((step) => `${step}.enabled`),
  ...['presets', 'hasCustom', 'custom'].map((field) => `sku_images.${field}`),
];

/** With the stored references, which are only good for the keys of pictures. */
const restoredForm = (stored: StoredPackageForm): PackageForm => ({
  ...emptyPackageForm,
  engine: stored.engine as PackageEngine,
  ...Object.fromEntries(
    PACKAGE_STEP_ORDER.map((step) => [
      step,
      Object.fromEntries(
        Object.keys(emptyPackageForm[step]).map((field) => [field, stored[`${step}.${field}`]]),
      ),
    ]),
  ),
});

const namesOf = ({ names }: StoredPackageForm) => asArray(names) as ProductName[];

/**
 * Gives products the names that their photos had. A photo can have several: each is given before the first one repeats.
 */
export function withNames(
  items: readonly PackageProductItem[],
  names: readonly ProductName[],
): PackageProductItem[] {
  const left = [...names];
  return items.map((item) => {
    const isOfPhoto = ([photo]: ProductName) => photo === fileAddress(item.file);
    const place = left.findIndex(isOfPhoto);
    const [known] = place < 0 ? names.filter(isOfPhoto) : left.splice(place, 1);
    return known ? { ...item, name: known[1] } : item;
  });
}

/** Names the pictures that a stored form makes of the photos. Those of a photo that it doesn't know have no name. */
export function storedPictureKeys(
  photos: readonly File[],
  stored: StoredPackageForm,
  businessMode: BusinessMode,
): string[] {
  const names = namesOf(stored);
  const known = new Set(names.map(([photo]) => photo));
  const items = photos.map((file): PackageProductItem => ({ id: '', file, name: '' }));
  const picturesOf = createPictureList({ ...restoredForm(stored), businessMode });
  return withNames(items, names).flatMap((item, place) =>
    picturesOf(item, place).map(({ key }) => (known.has(fileAddress(item.file)) ? key : '')),
  );
}

/** The names that the photos had in earlier orders. */
export function earlierNames(
  items: readonly PackageProductItem[],
  businessMode: BusinessMode,
): ProductName[] {
  const photos = items.map(({ file }) => file);
  const files = new Map(photos.map((file) => [fileAddress(file), file]));
  const orders = pressesWith<StoredPackageForm>(['product_package', businessMode], (stored) =>
    storedPictureKeys(photos, stored, businessMode),
  );
  return orders.flatMap(({ settings, keys }) => {
    const picturesOf = createPictureList({ ...restoredForm(settings), businessMode });
    return namesOf(settings).filter(([photo, name]) => {
      const file = files.get(photo);
      return file && picturesOf({ id: '', file, name }, 0).some(({ key }) => keys.includes(key));
    });
  });
}

/** The form takes over the stored settings, and keeps its products and its references. */
export function withStoredForm(form: PackageForm, stored: StoredPackageForm): PackageForm {
  const { sku_images: sku, ...restored } = restoredForm(stored);
  const { referenceFiles } = form.sku_images;
  const next = { ...restored, products: form.products, sku_images: { ...sku, referenceFiles } };
  // Settings that are taken back in part can have a ratio of the other engine.
  return withEngine(next, next.engine);
}

/** SKU pictures were ordered with more references than the form has. */
export const lacksReferences = ({ sku_images: sku }: PackageForm, stored: StoredPackageForm): boolean =>
  sku.enabled && sku.referenceFiles.length < referencesOf(stored).length;

export const REFERENCES_MISSING: Message = { text: 'SKU 风格参考图需要重新选择', tone: 'warning' };
