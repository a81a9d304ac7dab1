#include <itkBilateralImageFilter.h>
#include <itkImageFileReader.h>
#include <itkImageFileWriter.h>
#include <itkImportImageFilter.h>
#include <itkMetaImageIO.h>
#include <itkMultiThreaderBase.h>
#include <itkNiftiImageIO.h>
#include <itkSignedMaurerDistanceMapImageFilter.h>
#include <itkStatisticsImageFilter.h>

#include "bench/peers/peers.h"

namespace {

template <class T>
using image = itk::Image<T, 3>;

template <class T>
auto import(const T* voxels) {
  itk::MultiThreaderBase::SetGlobalDefaultNumberOfThreads(workers);
  const auto result = itk::ImportImageFilter<T, 3>::New();
  itk::ImageRegion<3> region;
  region.SetSize({{width, height, depth}});
  result->SetRegion(region);
  result->SetImportPointer(const_cast<T*>(voxels), size_t{width} * height * depth, false);
  return result;
}

// The filter keeps the memory of its result from run to run.
template <class Filter, class Source>
work run_again(const Filter& filter, const Source& source) {
  filter->SetInput(source->GetOutput());
  return [filter, source] {
    filter->Modified();
    filter->Update();
  };
}

}  // namespace

// Its only distance map that works on several threads. The distances are euclidean.
work itk_distances(const uint8_t* marks) {
  const auto filter = itk::SignedMaurerDistanceMapImageFilter<image<uint8_t>, image<float>>::New();
  filter->SetBackgroundValue(1);
  filter->SquaredDistanceOn();
  filter->UseImageSpacingOff();
  return run_again(filter, import(marks));
}

work itk_nonlinear_gaussian(const uint16_t* grey) {
  const auto filter = itk::BilateralImageFilter<image<uint16_t>, image<uint16_t>>::New();
  filter->SetAutomaticKernelSize(false);
  filter->SetRadius(2);
  filter->SetDomainSigma(1);
  filter->SetRangeSigma(100);
  return run_again(filter, import(grey));
}

work itk_statistics(const uint16_t* grey) {
  return run_again(itk::StatisticsImageFilter<image<uint16_t>>::New(), import(grey));
}

work itk_load(const std::string& file) {
  return [file] {
    const auto reader = itk::ImageFileReader<image<uint16_t>>::New();
    if (file.ends_with(".nii"))
      reader->SetImageIO(itk::NiftiImageIO::New());
    else
      reader->SetImageIO(itk::MetaImageIO::New());
    reader->SetFileName(file);
    reader->Update();
  };
}

work itk_save(const uint16_t* grey, const std::string& file) {
  const auto source = import(grey);
  return [source, file] {
    const auto writer = itk::ImageFileWriter<image<uint16_t>>::New();
    writer->SetImageIO(itk::MetaImageIO::New());
    writer->SetInput(source->GetOutput());
    writer->SetFileName(file);
    writer->Update();
  };
}
