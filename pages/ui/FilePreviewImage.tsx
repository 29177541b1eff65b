import { useEffect, useState } from 'react';
import { classNames } from './classNames';
import styles from './FilePreviewImage.module.css';

/** Shows a picked picture before it is uploaded. It fills its box and is cut to it. */
export function FilePreviewImage({ file, alt, className }: { file: File; alt: string; className?: string }) {
  const [address, setAddress] = useState('');
  useEffect(() => {
    const made = URL.createObjectURL(file);
    setAddress(made);
    return () => URL.revokeObjectURL(made);
  }, [file]);
  return address ? (
    <img className={classNames(styles.image, className)} src={address} alt={alt} draggable={false} />
  ) : (
    <span className={classNames(styles.image, className)} />
  );
}
