import type { BusinessMode } from '../../../contracts/values/businessMode';
import { asArray } from '../../../contracts/values/records';
import { fileAddress } from '../../tasks/records/requestKey';
import type { Message } from '../../ui/Tone';
import {
  emptyPackageForm,
  type PackageEngine,
  type PackageForm,
  type PackageProductItem,
} from './PackageForm';
import { createPictureList } from './packagePictures';
import { PACKAGE_STEP_ORDER } from './packageSteps';

/** A form as it is stored at a press: each value by itself, the names of the products, and no content of files. */
export type StoredPackageForm = Readonly<Record<string, unknown>>;

type ProductName = readonly [photo: string, name: string];

/** As much of a file as `fileAddress` needs. */
export const storedFile = ({ name, size, type, lastModified }: File) => ({ name, size, type, lastModified });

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

/** Gives products the names that their photos had. A photo can be there under several: each is given before one repeats. */
export function withStoredNames(
  items: readonly PackageProductItem[],
  stored: StoredPackageForm,
): PackageProductItem[] {
  const names = namesOf(stored);
  const left = [...names];
  return items.map((item) => {
    const isOfPhoto = ([photo]: ProductName) => photo === fileAddress(item.file);
    const place = left.findIndex(isOfPhoto);
    const [known] = place < 0 ? names.filter(isOfPhoto) : left.splice(place, 1);
    return known ? { ...item, name: known[1] } : item;
  });
}

/** Names the pictures that a stored form makes of those photos that it knows. */
export function storedPictureKeys(
  photos: readonly File[],
  stored: StoredPackageForm,
  businessMode: BusinessMode,
): string[] {
  const known = new Set(namesOf(stored).map(([photo]) => photo));
  const items = photos
    .filter((file) => known.has(fileAddress(file)))
    .map((file): PackageProductItem => ({ id: '', file, name: '' }));
  return withStoredNames(items, stored)
    .flatMap(createPictureList({ ...restoredForm(stored), businessMode }))
    .map(({ key }) => key);
}

/** The form takes over the stored settings and names, and keeps its references. */
export function withStoredForm(form: PackageForm, stored: StoredPackageForm): PackageForm {
  const restored = restoredForm(stored);
  const { referenceFiles } = form.sku_images;
  return {
    ...restored,
    products: withStoredNames(form.products, stored),
    sku_images: { ...restored.sku_images, referenceFiles },
  };
}

/** Some of the references that were ordered with the stored settings aren't in the form. */
export function lacksReferences({ sku_images: sku }: PackageForm, stored: StoredPackageForm): boolean {
  const chosen = sku.referenceFiles.map(fileAddress);
  return referencesOf(stored).some((file) => !chosen.includes(fileAddress(file)));
}

export const REFERENCES_MISSING: Message = { text: 'SKU 风格参考图需要重新选择', tone: 'warning' };
