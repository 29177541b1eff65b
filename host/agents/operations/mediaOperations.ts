/*
 * Offers watermark removal, pose uploads, and the export and merge of director projects to a run.
 * Input files are resolved through their grants. The three operations that write create the run's
 * output folder, pass it to the video code, and put the path that comes back through fileResult,
 * so it is authorized before it is reported.
 */
import { handleLocalWatermarkRemove } from '../../video/handleLocalWatermarkRemove';
import { mergeDirectorVideos } from '../../video/mergeDirectorVideos';
import { saveDirectorProject } from '../../video/saveDirectorProject';
import { ExternalInputError } from '../ExternalLocalRun';
import { uploadExternalPoseFile } from '../uploads/uploadExternalPoseFile';
import { freeObject, list, object, oneOf } from './inputRules';
import { grantedFile, nameText, operation, outputGrant, publicUrl } from './LocalOperation';

export const removeWatermark = operation(
  object({ ...outputGrant, source_url: publicUrl }, {}),
  async (input, run) => {
    const outputDir = await run.outputFolder(input.directory_id);
    const { ok, filePath } = await handleLocalWatermarkRemove(run.host, {
      sourceUrl: input.source_url,
      outputDir,
    });
    // A failure can come back as a result instead of an exception, so it is turned into an error
    // before filePath is used.
    if (!ok) throw new Error('WATERMARK_FAILED');
    return run.fileResult(filePath);
  },
);

/**
 * Creates no output folder: the file is resolved through its grant, and the answer is what the
 * upload returns.
 */
export const uploadPose = operation(
  object({ ...grantedFile, kind: oneOf(['customer', 'reference']) }, {}),
  async (file, run) =>
    uploadExternalPoseFile(await run.resolve(file.directory_id, file.relative_path), file.kind, run),
);

export const directorOperations = {
  export: operation(
    object({ ...outputGrant, project_name: nameText, project: freeObject(100) }, {}),
    async ({ directory_id, project_name: projectName, project }, run) => {
      const projectDir = await run.outputFolder(directory_id);
      const { projectJsonPath } = await saveDirectorProject(run.host, { projectDir, projectName, project });
      // Has the same shape as the result of writeFiles, a grant id with a list of files, here with
      // one entry.
      return { directory_id, files: [await run.fileResult(projectJsonPath)] };
    },
  ),

  merge: operation(
    object({ ...outputGrant, videos: list(100, object(grantedFile, {})) }, { output_name: nameText }),
    async (input, run) => {
      const projectDir = await run.outputFolder(input.directory_id);
      // Promise.all keeps the order of the input, so the videos reach the merge in the order in
      // which they were listed, even though they are resolved at the same time.
      const paths = await Promise.all(
        input.videos.map((file) => run.resolve(file.directory_id, file.relative_path)),
      );
      // The merge trims its paths, and a trimmed path names a file that was not checked.
      if (paths.length === 0 || paths.some((path) => path !== path.trim())) throw new ExternalInputError();
      const videos = paths.map((path) => ({ path }));
      // The name is optional in the input, so outputName may be undefined here.
      const { outputPath } = await mergeDirectorVideos(run.host, {
        projectDir,
        videos,
        outputName: input.output_name,
      });
      return run.fileResult(outputPath);
    },
  ),
};
