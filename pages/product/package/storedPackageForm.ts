import type { BusinessMode } from '../../../contracts/values/businessMode';
import { asArray } from '../../../contracts/values/records';
import { SETTINGS_RESTORED, unfinishedSettings } from '../../forms/batch/oldLastPress';
import { fileAddress } from '../../tasks/records/requestKey';
import type { Message } from '../../ui/Tone';
import { type PackageEngine, type PackageForm, type PackageProductItem, withEngine } from './PackageForm';
import { createPictureList } from './packagePictures';
import { PACKAGE_STEP_ORDER, type PackageStep } from './packageSteps';

/** A form as it is stored at a press: each value by itself, the names of the products, and no content of files. */
export type StoredPackageForm = Readonly<Record<string, unknown>>;

type ProductName = readonly [photo: string, name: string];

/** As much of the references as `fileAddress` needs. */
const storedValue = (field: string, value: unknown) =>
  field === 'referenceFiles'
    ? (value as File[]).map(({ name, size, type, lastModified }) => ({ name, size, type, lastModified }))
    : value;

/** Some values of a step, as they are named in the stored form. */
export const storedStep = (step: PackageStep, values: object): StoredPackageForm =>
  Object.fromEntries(
    Object.entries(values).map(([field, value]) => [`${step}.${field}`, storedValue(field, value)]),
  );

export function storedPackageForm(form: PackageForm): StoredPackageForm {
  return {
    engine: form.engine,
    names: form.products.map(({ file, name }): ProductName => [fileAddress(file), name]),
    ...Object.assign({}, ...PACKAGE_STEP_ORDER.map((step) => storedStep(step, form[step]))),
  };
}

/** With the stored references, which are only good for the keys of pictures. */
function restoredForm(form: PackageForm, stored: StoredPackageForm): PackageForm {
  const steps = PACKAGE_STEP_ORDER.map((step) => [
    step,
    Object.fromEntries(Object.keys(form[step]).map((field) => [field, stored[`${step}.${field}`]])),
  ]);
  // A ratio that was entered for Vessa 3.5 can be among them.
  return withEngine({ ...form, ...Object.fromEntries(steps) }, stored.engine as PackageEngine);
}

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

/** The order that the added photos go on with, unless it is `last`, the one that the form had last. */
export const unfinishedPackageForm = (
  form: PackageForm,
  added: readonly PackageProductItem[],
  last: StoredPackageForm,
  businessMode: BusinessMode,
): StoredPackageForm | undefined =>
  unfinishedSettings(
    ['product_package', businessMode],
    { ...storedPackageForm(form), names: namesOf(last) },
    (stored) => {
      const picturesOf = createPictureList({ ...restoredForm(form, stored), businessMode });
      // An order with the same settings can have other names.
      const photos = new Set(namesOf(stored).map(([photo]) => photo));
      const known = added.filter(({ file }) => photos.has(fileAddress(file)));
      return withStoredNames(known, stored)
        .flatMap(picturesOf)
        .map(({ key }) => key);
    },
  );

export const REFERENCES_MISSING: Message = {
  text: `${SETTINGS_RESTORED.text}；SKU 风格参考图需要重新选择`,
  tone: 'warning',
};

/** The form takes over the stored values. Other references have to be chosen again. */
export function restorePackageForm(
  form: PackageForm,
  stored: StoredPackageForm,
): { form: PackageForm; message: Message } {
  const restored = restoredForm(form, stored);
  const ordered = restored.sku_images.referenceFiles.map(fileAddress);
  const referenceFiles = form.sku_images.referenceFiles.filter((file) => ordered.includes(fileAddress(file)));
  return {
    form: { ...restored, sku_images: { ...restored.sku_images, referenceFiles } },
    message: referenceFiles.length < ordered.length ? REFERENCES_MISSING : SETTINGS_RESTORED,
  };
}
