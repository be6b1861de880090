// Runs in Photoshop: selects the subject of a picture on this machine, and saves the picture with all else transparent.
// FABRIO_MASK_JOB stands in front of this script. Its last value is what the caller gets. Photoshop knows no newer JavaScript.
(function (job) {
  var device = 'imageProcessingModeDevice';
  var chooser = 'imageProcessingSelectSubjectPrefs';
  var id = stringIDToTypeID;

  // Names one property of the application, the image processing preferences. Reading and setting
  // share this reference, so both address the same place.
  function preferences() {
    var reference = new ActionReference();
    reference.putProperty(id('property'), id('imageProcessingPrefs'));
    reference.putEnumerated(id('application'), id('ordinal'), id('targetEnum'));
    return reference;
  }

  function currentMode() {
    var found = executeActionGet(preferences()).getObjectValue(id('imageProcessingPrefs'));
    return typeIDToStringID(found.getEnumerationValue(id(chooser)));
  }

  function setMode(mode) {
    var chosen = new ActionDescriptor();
    chosen.putEnumerated(id(chooser), id(chooser), id(mode));
    var change = new ActionDescriptor();
    change.putReference(id('null'), preferences());
    change.putObject(id('to'), id('imageProcessingPrefs'), chosen);
    executeAction(id('set'), change, DialogModes.NO);
  }

  function selectSubject() {
    var choice = new ActionDescriptor();
    choice.putBoolean(id('sampleAllLayers'), false);
    executeAction(id('autoCutout'), choice, DialogModes.NO);
  }

  function hideUnselected() {
    var channel = new ActionReference();
    channel.putEnumerated(id('channel'), id('channel'), id('mask'));
    var mask = new ActionDescriptor();
    mask.putClass(id('new'), id('channel'));
    mask.putReference(id('at'), channel);
    mask.putEnumerated(id('using'), id('userMaskEnabled'), id('revealSelection'));
    executeAction(id('make'), mask, DialogModes.NO);
  }

  // Joins the JSON by hand without escaping, so a code must contain no quotes or backslashes.
  function refused(code) {
    return '{"ok":false,"error":"' + code + '"}';
  }

  function savedMask() {
    var picture = app.open(new File(job.source));
    try {
      // The sizes compare as pixels only because the ruler units were set to pixels before this
      // function is called.
      if (picture.width.value !== job.width || picture.height.value !== job.height) {
        return refused('PHOTOSHOP_SOURCE_SIZE_CHANGED');
      }
      // A background layer can hold neither transparency nor a layer mask, so it becomes a normal
      // layer first.
      if (picture.activeLayer.isBackgroundLayer) picture.activeLayer.isBackgroundLayer = false;
      selectSubject();
      hideUnselected();
      // The true saves a copy, so the open document does not turn into the PNG.
      picture.saveAs(new File(job.output), new PNGSaveOptions(), true, Extension.LOWERCASE);
    } finally {
      // Runs after the early return for a changed size too, and leaves the source file as it was.
      picture.close(SaveOptions.DONOTSAVECHANGES);
    }
    return (
      '{"ok":true,"method":"photoshop-select-subject","processingMode":"' + device + '","output":"selection-alpha.png"}'
    );
  }

  // What the user has set stays as it was.
  var units = app.preferences.rulerUnits;
  var dialogs = app.displayDialogs;
  var mode;
  try {
    mode = currentMode();
    // The mode is application-wide, so it is changed only if it differs, and the same comparison
    // at the end decides whether to set it back.
    if (mode !== device) setMode(device);
  } catch (error) {
    return refused('PHOTOSHOP_DEVICE_PROCESSING_REQUIRED');
  }
  try {
    // Reads the mode again instead of relying on the set: no picture is opened unless processing
    // on the device is really in force.
    if (currentMode() !== device) return refused('PHOTOSHOP_DEVICE_PROCESSING_REQUIRED');
    app.preferences.rulerUnits = Units.PIXELS;
    app.displayDialogs = DialogModes.NO;
    return savedMask();
  } catch (error) {
    return refused('PHOTOSHOP_SUBJECT_NOT_FOUND');
  } finally {
    // Runs after each return above, once savedMask has closed its picture, so the user's settings
    // come back on success and on refusal alike.
    app.displayDialogs = dialogs;
    app.preferences.rulerUnits = units;
    if (mode !== device) setMode(mode);
  }
})(FABRIO_MASK_JOB);
