// JPEG 2000, which the DICOM library cannot decode.
#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>

// Replaces the pixels by uncompressed ones. Throws when they cannot be decoded.
void unpack_jpeg2000(DcmDataset& dataset);
